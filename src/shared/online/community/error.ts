/** What the community's service refused, or why it could not be asked. */
export class CommunityError extends Error {
  readonly code: string
  /** After so long the service allows the request again. */
  readonly retryAfterMs?: number

  constructor(code: string, message: string, retryAfterMs?: number) {
    super(message)
    this.code = code
    this.retryAfterMs = retryAfterMs
  }
}
