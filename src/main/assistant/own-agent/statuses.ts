import type { InPage } from '#bridge'
import type { Harness } from '#main/programs/harness'
import type { Terminals } from '#main/programs/terminals'
import type { ChatService } from '#main/team/chat-service'
import type { ChatStatus } from '#shared/programs/chats'
import { type AgentStatus, harnessOf } from '#shared/programs/harness'

export interface StatusesDeps {
  inPage: InPage
  terminals: Pick<Terminals, 'has'>
  harness: Pick<Harness, 'statusEventOf' | 'prompts'>
  threads: Pick<ChatService, 'list'>
  /** The titles of the board's tasks at work, also while their checks run. */
  tasks: { atWork(): string[] }
}

const OF_PANES: Readonly<Record<AgentStatus, string>> = { working: 'работает', waiting: 'ждёт вас', idle: 'свободен' }
/** A chat that is at rest runs no agent. */
const OF_CHATS: { readonly [Status in ChatStatus]?: string } = { working: 'работает', needs_you: 'ждёт вас' }

/** All agents that run, whoever has started them, by the project in which they do. */
export async function describeAgents({ inPage, terminals, harness, threads, tasks }: StatusesDeps): Promise<string> {
  const { workspaces } = await inPage('list', {})
  const lines = await Promise.all(
    workspaces.map(async ({ name, panes }) => {
      // The user may also have started an agent by hand, in a terminal.
      const running = panes.filter(
        (pane) => terminals.has(pane.id) && (harnessOf(pane) || harness.statusEventOf(pane.id)),
      )
      const told = running.map(async ({ id, title }) => {
        const { status, error } = harness.statusEventOf(id) ?? {}
        // At its limit, say, it asks nothing, and may go on by itself.
        if (error) return `${title} — остановился: ${error}`
        // Without a report the program may have ended and left its shell.
        if (!status && (await harness.prompts.agentEnded(id))) return ''
        return `${title} — ${status ? OF_PANES[status] : 'запущен'}`
      })
      const agents = (await Promise.all(told)).filter(Boolean)
      return agents.length > 0 ? `«${name}»: ${agents.join(', ')}` : ''
    }),
  )
  const chats = (await threads.list()).filter(({ status }) => OF_CHATS[status])
  if (chats.length > 0)
    lines.push(`в чатах: ${chats.map(({ title, status }) => `${title} — ${OF_CHATS[status]}`).join(', ')}`)
  // While its agent works, a task is among the chats.
  const others = tasks.atWork().filter((task) => !chats.some(({ title }) => title === task))
  if (others.length > 0) lines.push(`задачи в работе или в очереди: ${others.join(', ')}`)
  return lines.filter(Boolean).join('; ') || 'запущенных агентов нет'
}
