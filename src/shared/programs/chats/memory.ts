import type { ChatEventBody } from './events.ts'

// From some points of a chat on its agent no longer knows all that the user sees above. They stand in the transcript as
// work of the agent.

const WORDS = {
  compaction: { verb: 'Беседа сжата', arg: 'дальше агент помнит её краткое содержание' },
  clearing: { verb: 'Память очищена', arg: 'дальше агент не помнит того, что выше' },
} as const

export type MemoryMark = keyof typeof WORDS

export const memoryMark = (turnId: string, mark: MemoryMark): ChatEventBody[] => {
  const toolId = `${mark}-${turnId}`
  return [
    { type: 'tool.start', turnId, toolId, name: mark, ...WORDS[mark] },
    { type: 'tool.finish', turnId, toolId, ok: true },
  ]
}
