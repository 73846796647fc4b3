import type { Conversations } from '#main/programs/conversations'
import type { LaunchStage, Terminals } from '#main/programs/terminals'
import type { Shell } from '#main/window/shell'
import type { ChatMeta } from '#shared/programs/chats'
import { providerOfPane } from '#shared/programs/sessions'

const COPIED =
  'Беседа идёт и в чате, поэтому здесь её копия: чат не узнает, что сказано здесь, а панель — что сказано там.'
/** Two programs that go on side by side in one session leave out what the other has heard. */
const SHARED =
  'Беседа идёт и в чате, а перенос сессий выключен в настройках, поэтому копии для панели нет. Пишите только в одном месте: сказанное одновременно в другом может потеряться.'

export interface PaneCopyDeps {
  chats(): Promise<readonly ChatMeta[]>
  conversations: Pick<Conversations, 'transferCopy'>
  inPage: Shell['inPage']
  notePane: Terminals['notePane']
}

/**
 * A pane goes on with a copy of a chat's conversation. In the chat's own session two programs would write, neither of which
 * hears the other, and after its next start each would know only what was said last in one of them.
 */
export const createPaneCopyStage = ({ chats, conversations, inPage, notePane }: PaneCopyDeps): LaunchStage => ({
  name: 'chatCopy',
  async run({ options, extras: { env } }) {
    const { paneId, agentSessionId: sessionId, freshSession, cwd, accountId } = options
    const provider = providerOfPane(options)
    if (!sessionId || freshSession || !provider) return undefined
    const chat = (await chats()).find((each) => each.nativeSessionId === sessionId && each.engine === provider)
    if (!chat) return undefined
    const from = { provider, sessionId, cwd: chat.cwd }
    const copy = await conversations.transferCopy({ from, to: provider, paneId, cwd, accountId, env })
    // Its file is gone, as the launch tells later, or the user has switched copies off: a pane that never starts helps nobody.
    if (copy.code === 'unsupported') notePane(paneId, SHARED)
    if (copy.code === 'no-source' || copy.code === 'unsupported') return undefined
    if (!copy.sessionId) return { refuse: `Беседа идёт в чате, и её копия для панели не сделана: ${copy.error}` }
    // A pane that did not keep this would begin its next start with another copy.
    await inPage('bindCodexSession', { paneId, sessionId: copy.sessionId, copyOf: sessionId })
    options.agentSessionId = copy.sessionId
    notePane(paneId, COPIED)
    return undefined
  },
})
