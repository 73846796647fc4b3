import { fmtSize, plural } from '#shared/base'
import { type HandoffPlan, type HandoffResult, REST_LEFT } from '#shared/programs/conversations'
import { providerLabel } from '../programs.ts'

const counted = (count: number, ...forms: [one: string, few: string, many: string]): string =>
  `${count} ${plural(count, ...forms)}`

export const messagesCounted = (count: number): string => counted(count, 'сообщение', 'сообщения', 'сообщений')

export function planSummary({ messages, bytes, from, to }: HandoffPlan): string {
  const source = `${providerLabel(from.provider)} ${from.cliVersion ?? ''}`.trim()
  return `${messagesCounted(messages)} · ${fmtSize(bytes)} · ${source} → ${providerLabel(to.provider)}`
}

function derivedLosses({ reasoningBlocks, toolPairs, openToolCalls, truncated }: HandoffPlan): string[] {
  const open = counted(openToolCalls, 'незакрытый вызов', 'незакрытых вызова', 'незакрытых вызовов')
  return [
    reasoningBlocks > 0 &&
      `рассуждения (thinking) не переносятся — ${counted(reasoningBlocks, 'блок', 'блока', 'блоков')}`,
    toolPairs > 0 && `вызовы инструментов станут текстом — ${counted(toolPairs, 'пара', 'пары', 'пар')}`,
    openToolCalls > 0 && `${open} будет закрыт заглушкой`,
    truncated && 'история длинная — часть середины будет усечена',
  ].filter((line) => line !== false)
}

export const planLosses = (plan: HandoffPlan): string[] => (plan.losses.length > 0 ? plan.losses : derivedLosses(plan))

/** What the user must know after a hand-off; nothing when all is as the plan has said. */
export function outcomeNote(result?: HandoffResult, plan?: HandoffPlan): string {
  if (!result) return ''
  // The plan has promised a first prompt that tells the program of the conversation.
  const untold = result.provider === 'generic' && !result.patch?.seedPrompt
  const warnings = untold || !plan ? result.warnings : result.warnings.filter((text) => text === REST_LEFT)
  const told = warnings.length > 0 ? `${warnings.join('; ').replace(/\.$/, '')}.` : ''
  return untold ? `Программа ещё не знает о беседе. ${told}` : told && `Что учесть: ${told}`
}
