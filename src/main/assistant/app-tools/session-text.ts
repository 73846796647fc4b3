import { profileEnv } from '#main/base/platform'
import type { SessionRegistry } from '#main/programs/sessions'
import { cut } from '#shared/base'
import type { SessionListRow } from '#shared/programs/conversations'

const MESSAGES = 6
const MESSAGE_LENGTH = 650
const TEXT_LENGTH = 3000
const REMEMBERED = 100

/** The end of a session's conversation as plain text: what was said, without tools. */
export function createSessionText({ adapterFor, contextFor }: Pick<SessionRegistry, 'adapterFor' | 'contextFor'>) {
  const known = new Map<string, string>()

  async function read({ provider, id: sessionId, path, title, mtime, size }: SessionListRow, cwd: string) {
    const context = contextFor(provider, { cwd, env: profileEnv() })
    const ref = { provider, sessionId, path, title, mtime, size, cwd }
    const { session } = await adapterFor(provider).read(ref, context, undefined, { keepRaw: false })
    return session.messages
      .filter(({ role }) => role === 'user' || role === 'assistant')
      .slice(-MESSAGES)
      .map(({ role, blocks }) => {
        const texts = blocks.flatMap((block) => (block.type === 'text' ? [block.text] : []))
        return `${role}: ${cut(texts.join('\n'), MESSAGE_LENGTH)}`
      })
      .join('\n')
      .slice(-TEXT_LENGTH)
  }

  return async function sessionText(row: SessionListRow, folder: string): Promise<string> {
    const key = `${row.provider}:${row.id}:${row.mtime}`
    const text = known.get(key) ?? (await read(row, folder))
    known.set(key, text)
    const [oldest = ''] = known.keys()
    if (known.size > REMEMBERED) known.delete(oldest)
    return text
  }
}

export type SessionText = ReturnType<typeof createSessionText>
