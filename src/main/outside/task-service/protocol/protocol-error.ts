/** The refusals that the protocol knows, with the HTTP status that answers each. Not all of them can happen here. */
const STATUSES = {
  PROTOCOL_VERSION_UNSUPPORTED: 400,
  VALIDATION_FAILED: 400,
  PAYLOAD_TOO_LARGE: 400,
  DUPLICATE_REQUEST_IN_FLIGHT: 400,
  AGENT_NOT_FOUND: 404,
  AGENT_OFFLINE: 503,
  AGENT_BUSY: 503,
  ENDPOINT_NOT_REGISTERED: 400,
  CALLER_NOT_PAIRED: 403,
  PAIRING_REVOKED: 403,
  CAPABILITY_DENIED: 403,
  POLICY_VIOLATION: 400,
  POLICY_WIDENING_REJECTED: 400,
  DELEGATION_DEPTH_EXCEEDED: 400,
  MAX_CHILDREN_EXCEEDED: 400,
  SENSITIVE_INLINE_CONTENT: 400,
  WORKSPACE_CONFLICT: 409,
  TASK_NOT_FOUND: 404,
  TASK_TERMINAL: 409,
  INVALID_STATE_TRANSITION: 400,
  TASK_LEASE_EXPIRED: 400,
  APPROVAL_NOT_FOUND: 400,
  APPROVAL_EXPIRED: 410,
  APPROVAL_REPLAY: 409,
  APPROVAL_BINDING_MISMATCH: 400,
  ARTIFACT_NOT_FOUND: 404,
  ARTIFACT_EXPIRED: 410,
  DEPENDENCY_CYCLE: 400,
  DEPENDENCY_NOT_FOUND: 404,
} as const;

type ProtocolErrorCode = keyof typeof STATUSES;

interface Circumstances {
  /** The same request may be taken later. */
  retryable?: boolean;
  details?: Record<string, unknown>;
  /** Where it is not the usual one of the code. */
  status?: number;
}

export class ProtocolError extends Error {
  override readonly name = "ProtocolError";
  readonly retryable: boolean;
  readonly details: Record<string, unknown> | undefined;
  readonly status: number;

  constructor(
    readonly code: ProtocolErrorCode,
    message: string,
    { retryable = false, details, status = STATUSES[code] }: Circumstances = {},
  ) {
    super(message);
    this.retryable = retryable;
    this.details = details;
    this.status = status;
  }

  toShape() {
    const { code, message, retryable, details } = this;
    return { code, message, retryable, ...(details && { details }) };
  }
}
