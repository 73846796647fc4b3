import { textOrEmpty } from '#shared/base'
import { NOT_SERVED, OF_REGION } from '#shared/programs/harness'

/** What the status plugin posts; nothing in it is trusted. */
export type OpencodePost = Readonly<Record<string, unknown>>

export type OpencodeNetFailure = 'unreachable' | 'mid-stream'

export type OpencodeVerdict =
  | { kind: 'ready' }
  | { kind: 'title'; title: string }
  /** `started`: a turn began; otherwise it goes on after a question */
  | { kind: 'working'; started: boolean }
  | { kind: 'waiting'; message: string }
  | { kind: 'done'; id: string; text: string }
  /** A turn has its answer, and the program goes on with a prompt that has waited behind it. */
  | { kind: 'answered'; text: string }
  | { kind: 'stopped' }
  /** Stopped by the human, or by the end of the program: 1.x tells both alike. */
  | { kind: 'aborted' }
  /** The turn ended without a word. */
  | { kind: 'silent' }
  | { kind: 'failed'; net?: OpencodeNetFailure; error?: string; message: string; limit?: true }

const OPENCODE_NET_ERRORS: ReadonlyMap<string, OpencodeNetFailure> = new Map([
  ['provider.transport', 'unreachable'],
  ['provider.timeout', 'unreachable'],
  ['provider.internal', 'mid-stream'],
])

const OPENCODE_HUMAN_ERRORS: ReadonlyMap<string, string> = new Map([
  ['provider.rate-limit', 'Лимит запросов провайдера'],
  ['provider.quota', 'Кончилась квота провайдера'],
  ['provider.auth', 'Нужно заново войти в провайдера'],
  ['provider.content-filter', 'Ответ заблокирован фильтром провайдера'],
  ['provider.invalid-request', 'Провайдер отклонил запрос'],
  ['provider.unsupported-operation', 'Модель не умеет такой запрос'],
  ['provider.invalid-output', 'Модель вернула неразборчивый ответ'],
])
const LIMIT_ERRORS = ['provider.rate-limit', 'provider.quota']

function failure(post: OpencodePost): OpencodeVerdict {
  const type = textOrEmpty(post.errorType).trim()
  if (type === 'aborted') return { kind: 'aborted' }
  const message = textOrEmpty(post.message).slice(0, 500)
  if (OF_REGION.test(message)) return { kind: 'failed', error: NOT_SERVED, message }
  const net = OPENCODE_NET_ERRORS.get(type)
  if (net) return { kind: 'failed', net, message }
  const error = OPENCODE_HUMAN_ERRORS.get(type) ?? (message ? `OpenCode: ${message}` : 'Ход OpenCode упал')
  return { kind: 'failed', error, message, ...(LIMIT_ERRORS.includes(type) && { limit: true }) }
}

/** What a post of the plugin means for its pane; nothing when it changes nothing. */
export function opencodeVerdict(post: OpencodePost): OpencodeVerdict | undefined {
  switch (post.event) {
    case 'ready':
      return { kind: 'ready' }
    case 'session.renamed': {
      const title = textOrEmpty(post.title).trim().slice(0, 200)
      return title ? { kind: 'title', title } : undefined
    }
    case 'session.execution.started':
      return { kind: 'working', started: true }
    case 'permission.replied':
    case 'permission.rejected':
    case 'form.replied':
    case 'form.cancelled':
      return { kind: 'working', started: false }
    case 'permission.asked':
    case 'form.created':
      return { kind: 'waiting', message: textOrEmpty(post.message).slice(0, 300) }
    case 'session.execution.succeeded': {
      const answer = textOrEmpty(post.text).trim()
      if (!answer) return { kind: 'silent' }
      return { kind: 'done', id: `${textOrEmpty(post.sessionID)}:${post.eventId || post.ts || ''}`, text: answer }
    }
    case 'session.answered':
      return { kind: 'answered', text: textOrEmpty(post.text).trim() }
    case 'session.execution.interrupted':
      return { kind: 'stopped' }
    case 'session.execution.failed':
      return failure(post)
    default:
      return undefined
  }
}
