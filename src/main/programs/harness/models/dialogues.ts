import { objectOrEmpty, textOrEmpty } from '#shared/base'
import type { ModelOption, ModelProvider } from '#shared/programs/harness'
import { normalizeModels } from './normalize.ts'

type Message = Readonly<Record<string, unknown>>

export interface Dialogue {
  args: readonly string[]
  /** Takes a message of the program; answers the models once they are known, and throws when they can't be had. */
  take(message: Message): ModelOption[] | undefined
  /** the first request */
  hello: object
}

const MAX_PAGES = 100
const PAGE = { limit: 100, includeHidden: false }

/** The protocol of Codex's app server. */
function codexDialogue(send: (request: object) => void): Dialogue {
  const entries: unknown[] = []
  const cursors = new Set<string>()
  let id = 1
  const ask = (params: object) => send({ id: ++id, method: 'model/list', params })

  return {
    args: ['app-server'],
    hello: { id, method: 'initialize', params: { clientInfo: { name: 'yeltocode_models', version: '1.0.0' } } },
    take(message) {
      if (message.method !== undefined || message.id !== id) return undefined
      if (message.error) throw new Error(textOrEmpty(objectOrEmpty(message.error).message) || 'Codex: ошибка каталога')
      if (id === 1) {
        send({ method: 'initialized' })
        ask(PAGE)
        return undefined
      }
      const { data, nextCursor: cursor } = objectOrEmpty(message.result)
      if (!Array.isArray(data)) throw new Error('Codex не вернул список моделей')
      entries.push(...data)
      if (cursor === undefined || cursor === null || cursor === '') return normalizeModels('codex', entries)
      if (typeof cursor !== 'string' || cursors.has(cursor) || cursors.size >= MAX_PAGES) {
        throw new Error('Codex: ошибка страниц каталога')
      }
      cursors.add(cursor)
      ask({ ...PAGE, cursor })
      return undefined
    },
  }
}

/** The control protocol of Claude Code's stream-json mode. */
function claudeDialogue(): Dialogue {
  const id = 'models'
  const flags =
    '-p --input-format stream-json --output-format stream-json --verbose --permission-mode plan --no-session-persistence --strict-mcp-config --mcp-config'
  return {
    args: [...flags.split(' '), '{"mcpServers":{}}'],
    hello: { type: 'control_request', request_id: id, request: { subtype: 'initialize' } },
    take({ type, response }) {
      const answer = objectOrEmpty(response)
      if (type !== 'control_response' || answer.request_id !== id) return undefined
      if (answer.subtype === 'error') throw new Error(textOrEmpty(answer.error) || 'Claude: ошибка каталога')
      return normalizeModels('claude', objectOrEmpty(answer.response).models)
    },
  }
}

/** How each program is asked for its models. */
export const DIALOGUES: Readonly<Record<ModelProvider, (send: (request: object) => void) => Dialogue>> = {
  claude: claudeDialogue,
  codex: codexDialogue,
}
