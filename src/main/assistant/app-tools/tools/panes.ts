import { existingFolder } from '#main/base/path-guards'
import { onlyObjects, textOnly, textOrEmpty } from '#shared/base'
import { accountOfSession, type HandoffResult } from '#shared/programs/conversations'
import type { Panes } from '../panes.ts'
import { boolean, NOT_SHOWN, number, schema, string, type Tool } from '../tool.ts'
import { checkOptions, paneOptions } from './pane-options.ts'
import { waitForPane } from './pane-wait.ts'

const PANE = string('id панели')
const PANE_IN_SNAPSHOT = string('id панели из app_snapshot')

const IN_TURN = 'агент панели посреди хода, смена его оборвёт: дождись конца (pane_wait) или прерви сам (pane_keys esc)'
const NOT_RESTARTED = 'программа панели не завершилась — панель не перезапущена'
const NOT_RUNNING =
  '(программа панели сейчас не запущена, и экран пуст. Агент мог многое сделать раньше: его беседу покажет session_context с sessionId из app_snapshot)'

const KEYS: Readonly<Record<string, string>> = {
  esc: '\x1b',
  escape: '\x1b',
  enter: '\r',
  return: '\r',
  tab: '\t',
  space: ' ',
  backspace: '\x7f',
  up: '\x1b[A',
  down: '\x1b[B',
  right: '\x1b[C',
  left: '\x1b[D',
  'ctrl+c': '\x03',
  'ctrl+d': '\x04',
  'ctrl+u': '\x15',
  'ctrl+l': '\x0c',
  'ctrl+r': '\x12',
}

const keyFor = (word: string): string | undefined => {
  const name = word.toLowerCase()
  return Object.hasOwn(KEYS, name) ? KEYS[name] : undefined
}

/** What is typed may be a password. */
export const shownKeys = (keys: string): string =>
  keys
    .trim()
    .split(/\s+/)
    .map((word) => (keyFor(word) ? word : '…'))
    .join(' ')

/** A new start would break off the turn, or what runs there besides, and nobody would notice. */
async function requireRest(panes: Panes, paneId: string): Promise<void> {
  // Nothing runs there yet, though the user may be asked whether he trusts the folder.
  if (panes.isStarting(paneId)) return
  if (panes.statusOf(paneId)?.status === 'working' || panes.awaitsAnswer(paneId)) throw new Error(IN_TURN)
  const loss = await panes.lostByRestart(paneId)
  if (loss) throw new Error(`${loss} Спроси человека; если он согласен, сначала pane_respawn`)
}

/** The panes of workspaces and of the canvas, and what goes on in them. */
export const paneTools: readonly Tool[] = [
  {
    name: 'pane_create',
    description:
      'Новая панель в существующем воркспейсе. С background true (по умолчанию) экран человека не меняется; с false воркспейс панели выходит на экран. agent browser — встроенный браузер, custom требует command.',
    inputSchema: schema(
      {
        workspaceId: string('id воркспейса'),
        agent: string('claude | codex | shell | browser | custom'),
        title: string('заголовок'),
        model: string('модель CLI'),
        effort: string('low | medium | high | xhigh | max'),
        command: string(
          'команда для agent=custom; выполняется заново после каждого перезапуска приложения, поэтому разовое (миграцию, выкладку) отправляй панели shell через pane_send',
        ),
        background: boolean('поднять в фоне (по умолчанию true)'),
      },
      'workspaceId',
      'agent',
    ),
    async run({ required, text, raw }, { inPage, mayMoveScreen }, { note }) {
      const workspaceId = required('workspaceId')
      const given = { agent: required('agent'), title: text('title'), model: text('model'), effort: text('effort') }
      const options = paneOptions(given, ['claude', 'codex', 'shell', 'browser', 'custom'])
      const command = options.agent === 'custom' ? required('command') : text('command')
      const isShown = raw('background') === false && mayMoveScreen()
      const wanted = { workspaceId, ...options, ...(command && { command }) }
      const { paneId } = await inPage(isShown ? 'createPane' : 'createPaneBackground', wanted)
      note(`панель ${options.agent}`)
      return `Панель создана: ${paneId}`
    },
  },
  {
    name: 'pane_send',
    description:
      'Дать задачу агенту в панели. Текст — законченное ТЗ: агент панели не видит ни вашей переписки, ни слов человека. Можно несколько строк. Панель без живого процесса будет запущена, ждать поля ввода — забота приложения. Возвращается СРАЗУ после отправки; результат узнавай через pane_wait и pane_output.',
    inputSchema: schema(
      {
        paneId: PANE_IN_SNAPSHOT,
        text: string('полная задача агенту'),
        submit: boolean('нажать Enter (по умолчанию true; false — оставить в поле ввода)'),
      },
      'paneId',
      'text',
    ),
    async run({ required, raw }, { panes }, { note, caller }) {
      const [paneId, text] = [required('paneId'), required('text')]
      if (panes.awaitsAnswer(paneId)) {
        throw new Error(
          'терминал ждёт ответа человека (вопрос или разрешение) — текст не отправил: Enter ответил бы на диалог. Скажи об этом человеку, за него не отвечай',
        )
      }
      note(`задача в панель ${paneId}`)
      if (raw('submit') === false) {
        await panes.press(paneId, { text })
        return 'Текст впечатан, Enter не нажимал'
      }
      const program = await panes.programIn(paneId)
      const sent = await panes.submit(paneId, text, caller)
      if (!sent.ok) throw new Error(`панель не приняла текст: ${sent.reason}`)
      if (program) {
        return `Текст получила работающая в панели программа ${program}, а не командная строка. Если он был не для неё, нужна другая панель shell.`
      }
      return 'Задача отправлена. Результат смотри через pane_wait и pane_output.'
    },
  },
  {
    name: 'pane_keys',
    description:
      'Нажать клавиши в панели: esc (прервать работающего агента), enter, ctrl+c, up, down, tab или одно слово без Enter. Несколько клавиш — через пробел: «esc esc»; текст с пробелами вводит pane_send с submit false. На вопросы и разрешения программ отвечай, только если человек сказал, что ответить.',
    inputSchema: schema({ paneId: PANE, keys: string('esc | enter | ctrl+c | up | …') }, 'paneId', 'keys'),
    async run({ required }, { panes }, { note }) {
      const [paneId, keys] = [required('paneId'), required('keys')]
      await panes.press(
        paneId,
        keys
          .split(/\s+/)
          .map((word) => keyFor(word) ?? word)
          .join(''),
      )
      note(`клавиши: ${shownKeys(keys)}`)
      return 'Отправлено'
    },
  },
  {
    name: 'pane_output',
    description:
      'Что сейчас в панели: хвост её вывода без разметки ANSI. Так узнают, что ответил агент, чем кончилась команда и не ждёт ли панель человека.',
    inputSchema: schema({ paneId: PANE, lines: number('сколько последних строк (по умолчанию 40)') }, 'paneId'),
    async run({ required, number }, { panes }) {
      const count = Math.min(400, Math.max(1, Math.round(number('lines') || 40)))
      const paneId = required('paneId')
      const shown = (await panes.lastLines(paneId, count)).join('\n')
      return shown || (panes.isAlive(paneId) ? '(панель пока ничего не вывела)' : NOT_RUNNING)
    },
  },
  {
    name: 'pane_wait',
    description:
      'Ждать, пока агент панели закончит текущую работу (статус перестанет быть working) или вывод панели затихнет. Долгие задачи: отправить, ждать, прочитать вывод, решить. Точные статусы есть у claude, codex и opencode; у остальных и у shell единственный признак — тишина.',
    inputSchema: schema(
      {
        paneId: PANE,
        seconds: number('сколько ждать, по умолчанию 120, потолок 3600'),
        background: boolean('true — ждать и того, что агент оставил работать в фоне'),
      },
      'paneId',
    ),
    run: ({ required, number, raw }, { panes }, { signal }) =>
      waitForPane(panes, required('paneId'), {
        seconds: Math.min(3600, Math.max(1, number('seconds') || 120)),
        background: raw('background') === true,
        signal,
      }),
  },
  {
    name: 'pane_opts',
    description:
      'Сменить модель, усилия или режим разрешений панели. Живой CLI на лету их не меняет, поэтому панель перезапустится, но не посреди хода (restart false — только записать, применится при следующем запуске). Что не указано, не меняется.',
    inputSchema: schema(
      {
        paneId: PANE,
        model: string('модель CLI; пустая строка — вернуть «по умолчанию»'),
        effort: string('low | medium | high | xhigh | max'),
        permissionMode: string('default | auto | dontAsk | acceptEdits | plan | bypassPermissions'),
        restart: boolean('перезапускать панель (по умолчанию true)'),
      },
      'paneId',
    ),
    async run({ required, raw }, { inPage, panes }, { note }) {
      const paneId = required('paneId')
      const sent = (name: string) => textOnly(raw(name))?.trim()
      const options = { model: sent('model'), effort: sent('effort'), permissionMode: sent('permissionMode') }
      checkOptions(options)
      // A program that is still being started has the options of before.
      const restarts = raw('restart') !== false && (panes.isAlive(paneId) || panes.isStarting(paneId))
      if (restarts) await requireRest(panes, paneId)
      const isRestarted = restarts && (await panes.change('setPaneOpts', { paneId, ...options, restart: true }))
      if (!restarts) await inPage('setPaneOpts', { paneId, ...options, restart: false })
      note(`настройки панели${options.model ? ` · ${options.model}` : ''}`)
      return isRestarted ? 'Записано, панель перезапущена' : 'Записано (применится при запуске)'
    },
  },
  {
    name: 'pane_switch_agent',
    description:
      'Сменить CLI живой панели: claude, codex, shell в любую сторону. Беседа переходит к новому агенту, панель перезапускается.',
    inputSchema: schema(
      {
        paneId: PANE,
        agent: string('claude | codex | shell'),
        history: boolean('false — начать у нового агента без прежней беседы (по умолчанию true)'),
      },
      'paneId',
      'agent',
    ),
    async run({ required, raw }, { inPage, panes, handoff }, { note }) {
      const paneId = required('paneId')
      const { agent } = paneOptions({ agent: required('agent') }, ['claude', 'codex', 'shell'])
      const { workspaces } = await inPage('list', {})
      const home = workspaces.find((workspace) => workspace.panes.some(({ id }) => id === paneId))
      const pane = home?.panes.find(({ id }) => id === paneId)
      if (!home || !pane) throw new Error(`панель не найдена: ${paneId}`)
      if (pane.agent === agent) return `В панели уже ${agent}, ничего не менял`

      await requireRest(panes, paneId)
      let moved: HandoffResult | undefined
      if (agent !== 'shell' && pane.agent !== 'shell' && raw('history') !== false) {
        const { conversationId, cwd } = pane
        moved = await handoff({ paneId, conversationId, cwd: cwd || home.root, to: agent })
        if (!moved.ok) throw new Error(`${moved.error}\nСменить агента без беседы можно с history false.`)
        // What was said there meanwhile did not come along.
        await requireRest(panes, paneId)
      }
      const patch = moved && {
        ...(moved.patch ?? { agentSessionId: moved.sessionId, resume: true }),
        accountId: accountOfSession(moved),
      }
      if (!(await panes.change('switchPaneAgent', { paneId, agent, patch }))) throw new Error(NOT_RESTARTED)
      note(`панель → ${agent}`)
      return ['Агент панели сменён', ...(moved?.warnings ?? [])].join('; ')
    },
  },
  {
    name: 'pane_rename',
    description: 'Переименовать панель.',
    inputSchema: schema(
      {
        paneId: string('id'),
        title: string('новый заголовок'),
        byUser: boolean('true — человек сам назвал это имя: оно останется, и программа панели его не заменит'),
      },
      'paneId',
      'title',
    ),
    async run({ required, raw }, { inPage }) {
      const byUser = raw('byUser') === true
      const { locked } = await inPage('renamePane', { paneId: required('paneId'), title: required('title'), byUser })
      if (locked) throw new Error('эту панель человек назвал сам: без его просьбы её название не меняется')
      return 'Готово'
    },
  },
  {
    name: 'pane_close',
    description: 'РАЗРУШАЮЩЕЕ: закрыть панель. Процесс агента будет убит, история панели стёрта.',
    inputSchema: schema({ paneId: PANE }, 'paneId'),
    needs: 'destruction',
    async run({ required }, { inPage }, { note }) {
      const paneId = required('paneId')
      // The page closes nothing then, without a word.
      const { workspaces } = await inPage('list', {})
      if (!workspaces.some(({ panes }) => panes.some(({ id }) => id === paneId))) {
        throw new Error(`панель не найдена: ${paneId}`)
      }
      const { left } = await inPage('closePane', { paneId })
      note('панель закрыта')
      return left ? `Панель закрыта. Скажи человеку: ${left}` : 'Панель закрыта'
    },
  },
  {
    name: 'pane_focus',
    description: 'Показать панель человеку: её воркспейс выйдет на экран, панель станет активной.',
    inputSchema: schema({ paneId: PANE }, 'paneId'),
    needs: 'screen',
    async run({ required }, { inPage }) {
      const { shown } = await inPage('focusPane', { paneId: required('paneId') })
      return shown ? 'Показано человеку' : NOT_SHOWN
    },
  },
  {
    name: 'pane_maximize',
    description: 'Переключатель: развернуть панель на весь воркспейс или вернуть её в раскладку.',
    inputSchema: schema({ paneId: PANE }, 'paneId'),
    needs: 'screen',
    async run({ required }, { inPage }) {
      const { maximized, shown } = await inPage('maximizePane', { paneId: required('paneId') })
      if (!shown) return NOT_SHOWN
      return maximized ? 'Развернул' : 'Вернул в раскладку'
    },
  },
  {
    name: 'pane_respawn',
    description:
      'Перезапустить процесс панели: тот же агент, та же беседа. Помогает, когда CLI завис или должны примениться новые настройки. Ход, который идёт, оборвётся: потом скажи агенту «Продолжай» через pane_send. Завершится и то, что он оставил работать в фоне, например сайт или обучение модели.',
    inputSchema: schema({ paneId: PANE }, 'paneId'),
    async run({ required }, { panes }) {
      if (!(await panes.change('respawnPane', { paneId: required('paneId') }))) throw new Error(NOT_RESTARTED)
      return 'Панель перезапускается'
    },
  },
  {
    name: 'canvas_add',
    description:
      'Положить панель или целый воркспейс на главный холст — общий экран, где рядом живут окна разных проектов.',
    inputSchema: schema({ paneId: string('одна панель'), workspaceId: string('весь воркспейс блоком') }),
    async run({ text }, { inPage }) {
      const [paneId, workspaceId] = [text('paneId'), text('workspaceId')]
      const { panes } = await inPage('addToCanvas', { ...(paneId && { paneId }), ...(workspaceId && { workspaceId }) })
      return panes !== undefined ? `На холст положено окон: ${panes}` : 'Панель на холсте'
    },
  },
  {
    name: 'canvas_auto',
    description:
      'Авторежим главного холста: плиткой показывает панели всех воркспейсов, которыми пользовались последними (ввод, щелчок, отправленная задача, агент ждёт ответа). Ручной набор окон сохраняется и вернётся, когда режим выключат. count — сколько окон: 4, 6, 9 или 12.',
    inputSchema: schema({
      on: boolean('true — включить, false — вернуть ручной набор'),
      count: number('сколько окон: 4 | 6 | 9 | 12'),
    }),
    async run({ raw }, { inPage }, { note }) {
      const [wantedOn, wantedCount] = [raw('on'), raw('count')]
      const { on, count, panes } = await inPage('setCanvasAuto', {
        ...(typeof wantedOn === 'boolean' && { on: wantedOn }),
        ...(typeof wantedCount === 'number' && { count: wantedCount }),
      })
      note(on ? 'авторежим холста' : 'холст вручную')
      if (!on) return 'Авторежим выключен — на холсте снова ручной набор'
      return `Авторежим включён: до ${count} окон, сейчас ${panes.length}`
    },
  },
  {
    name: 'worktree_panes',
    description:
      'Панели на git worktree, по одной на папку из items, у каждой своя рабочая папка: несколько агентов работают над одним проектом по веткам и не мешают друг другу.',
    inputSchema: schema(
      {
        workspaceId: string('id воркспейса'),
        agent: string('claude | codex | shell (по умолчанию claude)'),
        items: {
          type: 'array',
          description: 'папки worktree',
          items: schema({ cwd: string('абсолютный путь'), title: string('заголовок панели') }, 'cwd'),
        },
      },
      'workspaceId',
      'items',
    ),
    async run({ required, text, raw }, { inPage }, { note }) {
      const workspaceId = required('workspaceId')
      const { agent } = paneOptions({ agent: text('agent') || 'claude' }, ['claude', 'codex', 'shell'])
      const items = onlyObjects(raw('items')).map(({ cwd, title }) => {
        return { cwd: textOrEmpty(cwd).trim(), title: textOnly(title)?.trim() }
      })
      for (const { cwd } of items) if (cwd) await existingFolder(cwd)
      const { paneIds } = await inPage('addWorktreePanes', { workspaceId, agent, items })
      note(`worktree-панелей: ${paneIds.length}`)
      return `Панели созданы: ${paneIds.join(', ')}`
    },
  },
  {
    name: 'say',
    description:
      'Сказать человеку короткую фразу по ходу работы: что делаешь, что нашёл, о чём спросить. В голосовом режиме она прозвучит. Не пересказывай вывод панелей, только суть.',
    inputSchema: schema({ text: string('одна-две фразы по-русски') }, 'text'),
    run({ required }, { say }) {
      say(required('text'))
      return 'Сказано'
    },
  },
]
