import { existingFolder } from '#main/base/path-guards'
import { onlyObjects } from '#shared/base'
import { customProgram } from '#shared/programs/harness'
import { boolean, NOT_SHOWN, schema, string, type Tool } from '../tool.ts'
import { paneOptions } from './pane-options.ts'

const WORKSPACE = string('id из app_snapshot')

/** What there is in the application, its workspaces, and what the user sees. */
export const workspaceTools: readonly Tool[] = [
  {
    name: 'app_snapshot',
    description:
      'Полная картина приложения: текущий экран, все воркспейсы (id, имя, папка, архив) и все панели (id, заголовок, агент, у custom его программа program, модель, усилия, жив ли процесс, статус агента; waiting с error — его ход не удался, он ни о чём не спрашивает, и ему можно сказать «продолжай»; cwd — папка, в которой панель работает, если это не папка воркспейса). Начинай С НЕГО: id воркспейсов и панелей берутся только отсюда, не выдумывай их. После действий, которые меняют состав, прочитай заново.',
    inputSchema: schema(),
    async run(_, { inPage, panes }) {
      const { activeWorkspaceId, workspaces } = await inPage('list', {})
      const described = workspaces.map(({ id, name, root, archived, panes: inside }) => ({
        id,
        name,
        root,
        archived,
        panes: inside.map((pane) => {
          const { id, title, agent, model, effort, cwd, agentSessionId: sessionId } = pane
          const { status = 'unknown', error } = panes.statusOf(id) ?? {}
          const program = agent === 'custom' ? customProgram(pane) : undefined
          const own = { cwd: cwd === root ? undefined : cwd, sessionId }
          return { id, title, agent, program, model, effort, ...own, alive: panes.isAlive(id), status, error }
        }),
      }))
      return JSON.stringify({ activeWorkspaceId, workspaces: described }, null, 1)
    },
  },
  {
    name: 'workspace_create',
    description:
      'Создать воркспейс и сразу поднять его панели; он появится на экране человека. root не указывай — приложение само заведёт папку; указывай, только если человек назвал конкретный существующий путь. panes — список: агент, модель, усилия, заголовок. Панели стартуют сразу; чтобы дать им задачу, дождись их id в ответе и вызови pane_send.',
    inputSchema: schema(
      {
        name: string('короткое имя воркспейса'),
        root: string('абсолютный путь к папке проекта; пусто — завести новую'),
        panes: {
          type: 'array',
          description: 'панели воркспейса',
          items: schema(
            {
              agent: string('claude | codex | shell'),
              model: string('модель CLI; пусто — по умолчанию'),
              effort: string('low | medium | high | xhigh | max'),
              title: string('заголовок панели'),
            },
            'agent',
          ),
        },
      },
      'name',
    ),
    needs: 'screen',
    async run({ required, text, raw }, { inPage, createFolder }, { note }) {
      const name = required('name')
      const panes = onlyObjects(raw('panes')).map((pane) => paneOptions(pane, ['claude', 'codex', 'shell']))
      const root = text('root') ? await existingFolder(text('root')) : await createFolder(name)
      note(`воркспейс «${name}»`)
      const { workspaceId, paneIds } = await inPage('createWorkspace', { name, root, panes })
      return `Воркспейс создан: ${workspaceId}. Панели: ${paneIds.join(', ') || 'нет'}`
    },
  },
  {
    name: 'workspace_rename',
    description: 'Переименовать воркспейс.',
    inputSchema: schema({ workspaceId: WORKSPACE, name: string('новое имя') }, 'workspaceId', 'name'),
    async run({ required }, { inPage }, { note }) {
      const [workspaceId, name] = [required('workspaceId'), required('name')]
      await inPage('renameWorkspace', { workspaceId, name })
      note(`переименован в «${name}»`)
      return 'Готово'
    },
  },
  {
    name: 'workspace_close',
    description:
      'РАЗРУШАЮЩЕЕ: удалить воркспейс целиком. Процессы всех его панелей будут убиты, история панелей стёрта. Сначала спроси человека, если он сам об этом не просил.',
    inputSchema: schema({ workspaceId: WORKSPACE }, 'workspaceId'),
    needs: 'destruction',
    async run({ required }, { inPage }, { note }) {
      const { panes, left } = await inPage('closeWorkspace', { workspaceId: required('workspaceId') })
      note('воркспейс удалён')
      return `Воркспейс удалён, панелей закрыто: ${panes}${left ? `. Скажи человеку: ${left}` : ''}`
    },
  },
  {
    name: 'workspace_archive',
    description:
      'Убрать воркспейс в архив или вернуть. Программы его панелей завершаются, беседы остаются. Воркспейс, в котором ещё работают, в архив не уходит.',
    inputSchema: schema(
      { workspaceId: WORKSPACE, archived: boolean('true — в архив, false — обратно') },
      'workspaceId',
    ),
    async run({ required, raw }, { inPage }) {
      const archived = raw('archived') !== false
      await inPage('archiveWorkspace', { workspaceId: required('workspaceId'), archived })
      return archived ? 'Убрали в архив' : 'Достали из архива'
    },
  },
  {
    name: 'workspace_layout',
    description: 'Раскладка воркспейса: split — плитка панелей, canvas — свободный холст с перетаскиванием.',
    inputSchema: schema({ workspaceId: string('id'), mode: string('split | canvas') }, 'workspaceId', 'mode'),
    async run({ required }, { inPage }) {
      const [workspaceId, mode] = [required('workspaceId'), required('mode')]
      if (mode !== 'split' && mode !== 'canvas') throw new Error('раскладка: split или canvas')
      await inPage('setWorkspaceLayout', { workspaceId, mode })
      return 'Раскладка сменена'
    },
  },
  {
    name: 'screen_open',
    description:
      'Показать человеку экран: dashboard — список проектов, canvas — общий главный холст, library — навыки и MCP, workspace — один воркспейс (тогда нужен workspaceId).',
    inputSchema: schema(
      { screen: string('dashboard | canvas | library | workspace'), workspaceId: string('для workspace') },
      'screen',
    ),
    needs: 'screen',
    async run({ required, text }, { inPage }, { note }) {
      const screen = required('screen')
      const { shown } = await inPage('openScreen', { screen, workspaceId: text('workspaceId') })
      if (!shown) return NOT_SHOWN
      note(`экран: ${screen}`)
      return 'Показано'
    },
  },
]
