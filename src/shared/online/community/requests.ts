/** One request of the community protocol; `t` names its type. */
export interface RtFrame {
  t: string
  [field: string]: unknown
}

export type RtAnswer = { ok: true; data: unknown } | { ok: false; code: string; message: string; retryAfterMs?: number }
