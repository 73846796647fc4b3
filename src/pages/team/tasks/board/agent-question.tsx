import { useCallback } from 'react'
import { useLoad } from '#pages/kit/ui'

const watch = (changed: () => void) => yelto.onAttentionChanged(() => changed())

/** What the agent waits for, in the words that have called the user. */
export function AgentQuestion({ chatId }: { chatId: string }) {
  const ask = useCallback(async () => {
    const items = await yelto.attentionList()
    return items.find(({ refId, reason }) => refId === chatId && (reason === 'question' || reason === 'permission'))
      ?.text
  }, [chatId])
  const { value } = useLoad(ask, { watch })
  return <p>{value || 'Агент ждёт вашего ответа'}</p>
}
