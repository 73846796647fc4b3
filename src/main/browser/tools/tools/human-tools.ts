// Where the agent needs the human, and what the human has shown or entrusted to it.

import { ToolError } from '#main/base/rpc'
import { readableUrl } from '#shared/browser'
import type { BrowserCall, BrowserTool } from './browser-call.ts'
import { pageLine } from './page-tools.ts'
import { renderPickDossier } from './pick-dossier.ts'
import { choice, count, flag, object, tabId, text } from './schema.ts'

const REASON_LENGTH = 300
const WAIT_S = { least: 30, most: 600, usual: 300 }

const secondsToWait = (asked: unknown) =>
  Math.min(WAIT_S.most, Math.max(WAIT_S.least, Math.round(Number(asked)) || WAIT_S.usual))

async function requestHuman(call: BrowserCall): Promise<string> {
  const { tabs, paneId, caller, signal, args } = call
  const reason = String(args.reason ?? '')
    .trim()
    .slice(0, REASON_LENGTH)
  if (!reason) throw new ToolError('bad_request', 'нужен reason: что человеку сделать на странице')
  const seconds = secondsToWait(args.timeoutSec)
  // An agent without a tab asks about what the human sees: a new one would only hide it.
  const tabId = call.text('tabId') ? call.tabId : call.ownTabs[0]?.id
  const giveUp = () => tabs.cancelHuman(paneId, caller.paneId)
  signal.addEventListener('abort', giveUp, { once: true })
  try {
    const asker = { tabId, agentPaneId: caller.paneId }
    const { resolved, url, title } = await tabs.requestHuman(paneId, reason, seconds * 1000, asker)
    if (resolved === 'closed') throw new ToolError('closed', 'панель браузера закрыта, человек ничего не подтвердил')
    const page = pageLine({ title, url })
    if (resolved === 'human') return `Человек закончил. ${page}\nПосмотри browser_snapshot и продолжай.`
    return `Человек так и не подтвердил, что закончил. ${page}\nСделай, что можно без него, или скажи ему об этом в ответе.`
  } finally {
    signal.removeEventListener('abort', giveUp)
  }
}

function savedLogins({ tabs, paneId, tabId }: BrowserCall): string {
  const logins = tabs.loginsForPane(paneId, tabId)
  if (logins.length === 0) return 'Для этого сайта сохранённых входов нет. Попроси человека: browser_request_human.'
  return logins
    .map(({ origin, username, note }) => `${username || '(без логина)'} — ${origin}${note ? ` (${note})` : ''}`)
    .join('\n')
}

async function fillLogin(call: BrowserCall): Promise<string> {
  const { tabs, paneId, tabId, args } = call
  const username = call.text('username') || undefined
  const result = await tabs.fillLogin(paneId, { tabId, username, submit: args.submit !== false })
  if (!result.ok) throw new ToolError('login_failed', result.error ?? 'войти не удалось')
  const what = result.filled.includes('password') ? 'Пароль подставлен' : 'Логин подставлен'
  const who = result.username && ` (${result.username})`
  if (!result.submitted) return `${what}${who}. Форма не отправлена: нажми её кнопку.`
  return `${what}${who}, форма отправлена. Проверь browser_snapshot, пустил ли сайт.`
}

async function saveLogin(call: BrowserCall): Promise<string> {
  const password = String(call.args.password ?? '')
  if (!password) throw new ToolError('bad_request', 'нужен password')
  const saved = await call.tabs.saveAgentLogin(call.paneId, call.tabId, { username: call.text('username'), password })
  if (!saved.ok) throw new ToolError('login_failed', saved.error)
  if (saved.isAsked) {
    return `Для ${saved.username || 'входа без логина'} на ${saved.origin} уже сохранён другой пароль. Заменить ли его, решит человек: вопрос стоит в панели браузера.`
  }
  return `Вход ${saved.username} для ${saved.origin} ${saved.update ? 'обновлён' : 'сохранён'}.`
}

export const HUMAN_TOOLS: readonly BrowserTool[] = [
  {
    name: 'browser_request_human',
    description:
      'Зовёт человека к твоей вкладке и ждёт, пока он закончит: вход, код, капча, оплата, выбор. Не обходи их сам.',
    inputSchema: object(
      {
        reason: text('Что сделать, одной фразой'),
        timeoutSec: count(`Сколько ждать: ${WAIT_S.least}–${WAIT_S.most}, по умолчанию ${WAIT_S.usual}`),
        tabId,
      },
      ['reason'],
    ),
    run: requestHuman,
  },
  {
    name: 'browser_picks',
    description: 'Элементы, на которые показал человек. С id — подробности одного: разметка, стили, компонент.',
    inputSchema: object({ id: text('Например p1') }),
    annotations: { readOnlyHint: true },
    async run(call) {
      const picks = call.tabs.picksFor(call.paneId)
      const id = call.text('id')
      if (!id) {
        return picks.length > 0
          ? picks.map(({ id, role, tag, name, url }) => `${id} ${role || tag} «${name}» ${readableUrl(url)}`).join('\n')
          : 'Человек пока ни на что не показал.'
      }
      const pick = picks.find((each) => each.id === id)
      if (!pick) throw new ToolError('pick_gone', `элемента ${id} больше нет — сделай browser_picks без id`)
      return renderPickDossier(pick)
    },
  },
]

const LOGIN_ACTIONS = ['fill', 'list', 'save'] as const

/** Offered unless the human has switched it off. */
export const LOGIN_TOOL: BrowserTool = {
  name: 'browser_login',
  description:
    'Входит сохранённым паролем: он подставляется прямо в страницу, тебе не виден, и форма отправляется. list — какие входы есть, save — запомнить вход, который ты завёл сам.',
  inputSchema: object({
    action: choice(LOGIN_ACTIONS, 'По умолчанию fill'),
    username: text('Который из входов'),
    password: text('Только для save'),
    submit: flag('false — только заполнить, форму не отправлять'),
    tabId,
  }),
  async run(call) {
    const action = call.text('action') || 'fill'
    // Whatever else the agent wants, it is not to sign in.
    if (!LOGIN_ACTIONS.some((known) => known === action)) {
      throw new ToolError('bad_request', `action: ${LOGIN_ACTIONS.join(', ')}`)
    }
    if (action === 'list') return savedLogins(call)
    call.refuseWhileHumanWorks()
    return action === 'save' ? saveLogin(call) : fillLogin(call)
  },
}
