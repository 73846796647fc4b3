import { knows } from '#pages/kit/system'
import type { RtFrame } from '#shared/online/community'
import { CommunityError } from '#shared/online/community'

export const hasCommunity = (): boolean => knows('rtRequest')

/** Asks the community service. A frame that the main process does not let out fails with a plain error. */
export async function rt<Data = unknown>(frame: RtFrame): Promise<Data> {
  if (!hasCommunity()) throw new CommunityError('offline', 'Обновите приложение, чтобы общаться и играть')
  const answer = await yelto.rtRequest(frame)
  if (answer.ok) return answer.data as Data
  throw new CommunityError(answer.code, answer.message, answer.retryAfterMs)
}
