// The front: the callers that prepare the layer's records for a user. Each family has a folder here.
