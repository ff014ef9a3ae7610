/*
 * Enters and leaves the framework under the operation's name with the precision letter in front,
 * then answers from the status alone whether the call is finished.
 */
#include "blas/level3/offload.hpp"

#include <string>

#include "core/serv/services.hpp"

template <class T>
bool orvo_blas_offload(const char* operation) {
  const std::string routine = orvo::upper(orvo::scalar_traits<T>::letter) + std::string(operation);
  orvo_aa_fw_record record;
  if (orvo_aa_fw_enter(&record, routine.c_str(), 0) == 0) orvo_aa_fw_leave(&record);
  return orvo_serv_zep_get_status() < 0;
}

#define INSTANTIATE(p, T) template bool orvo_blas_offload<T>(const char*);
ORVO_FOR_EACH_PRECISION(INSTANTIATE)
