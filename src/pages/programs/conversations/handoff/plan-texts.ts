import { fmtSize, plural } from '#shared/base'
import type { HandoffPlan } from '#shared/programs/conversations'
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
