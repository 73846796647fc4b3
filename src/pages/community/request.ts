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

/** One request of the community protocol; `t` names its type. */
export interface RequestFrame {
  t: string
  [field: string]: unknown
}

type Answer<Data> = { ok: true; data: Data } | { ok: false; code: string; message: string; retryAfterMs?: number }

export const hasCommunity = (): boolean => globalThis.yelto?.rtRequest !== undefined

/** Asks the community service. A frame that the main process does not let out fails with a plain error. */
export async function rt<Data = unknown>(frame: RequestFrame): Promise<Data> {
  const request = globalThis.yelto?.rtRequest
  if (!request) throw new CommunityError('offline', 'Обновите приложение, чтобы общаться и играть')
  const answer = (await request(frame)) as Answer<Data>
  if (answer.ok) return answer.data
  throw new CommunityError(answer.code, answer.message, answer.retryAfterMs)
}
