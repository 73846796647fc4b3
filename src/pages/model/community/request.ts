import type { RtFrame } from '#shared/online/community'
import { CommunityError } from '#shared/online/community'

export const hasCommunity = (): boolean => yelto.rtRequest !== undefined

/** Asks the community service. A frame that the main process does not let out fails with a plain error. */
export async function rt<Data = unknown>(frame: RtFrame): Promise<Data> {
  const request = yelto.rtRequest
  if (!request) throw new CommunityError('offline', 'Обновите приложение, чтобы общаться и играть')
  const answer = await request(frame)
  if (answer.ok) return answer.data as Data
  throw new CommunityError(answer.code, answer.message, answer.retryAfterMs)
}
