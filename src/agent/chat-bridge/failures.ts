import { type Failure, type FailureDetails, failure } from '#base/failure';

/** What the agent gets in place of an answer; the code is the type that it reads. */
export function invalidRequest(message: string, details?: FailureDetails): Failure {
  return failure('invalid_request_error', message, { status: 400, ...details });
}

export function upstreamFailure(message: string, status = 502): Failure {
  return failure('upstream_error', message, { status });
}
