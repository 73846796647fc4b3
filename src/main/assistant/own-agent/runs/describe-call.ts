import { shownKeys } from '#main/assistant/app-tools'
import { PROMPT_TOOLS, promptPreview } from '#shared/assistant'
import { isRecord, parsedOrNothing, textOrEmpty } from '#shared/base'
import type { AgentRunStep } from '../agent-run.ts'

type Args = Record<string, unknown>

/** The programs name them differently, and some give them as JSON. */
function callArgs({ input, arguments: given, args }: Args): Args {
  const found = input ?? given ?? args
  const value = typeof found === 'string' ? parsedOrNothing(found) : found
  return isRecord(value) ? value : {}
}

/** Without the server's name, which programs put before it. */
const shortTool = (name: string): string => name.split('__').at(-1) ?? name

const withModel = (text: string, link: string, model: string) => (model ? `${text}${link}${model}` : text)

/** What the agent does, in its own words. */
const DESCRIPTIONS: Readonly<Record<string, string | ((arg: (name: string) => string) => string)>> = {
  app_snapshot: 'смотрю, что сейчас открыто',
  workspace_create: (arg) => `создаю воркспейс «${arg('name')}»`,
  workspace_close: 'удаляю воркспейс',
  pane_create: (arg) => withModel(`поднимаю панель ${arg('agent')}`, ' · ', arg('model')),
  pane_send: 'отправляю задачу в панель',
  task_assign: 'отдаю задачу панели',
  pane_wait: 'жду, пока агент отработает',
  pane_output: 'читаю, что в панели',
  pane_close: 'закрываю панель',
  pane_keys: (arg) => `жму ${shownKeys(arg('keys'))}`,
  pane_rename: (arg) => `переименовываю панель в «${arg('title')}»`,
  pane_opts: (arg) => withModel('меняю настройки панели', ' на ', arg('model')),
  pane_switch_agent: (arg) => `перевожу панель на ${arg('agent')}`,
  pane_respawn: 'перезапускаю панель',
  pane_focus: 'показываю вам панель',
  pane_maximize: 'разворачиваю панель',
  workspace_rename: (arg) => `переименовываю воркспейс в «${arg('name')}»`,
  workspace_archive: 'убираю воркспейс в архив',
  workspace_layout: (arg) => `меняю раскладку на ${arg('mode')}`,
  screen_open: 'переключаю экран',
  canvas_add: 'кладу на холст',
  canvas_auto: 'настраиваю авторежим холста',
  worktree_panes: 'поднимаю панели по веткам',
  say: (arg) => arg('text') || 'говорю',
}

/** A call as the user sees it. */
export function toolStep(name: string, call: Args): AgentRunStep {
  const tool = shortTool(name)
  const args = callArgs(call)
  const arg = (key: string) => textOrEmpty(args[key])
  const description = Object.hasOwn(DESCRIPTIONS, tool) ? DESCRIPTIONS[tool] : undefined
  const [paneId, workspaceId] = [arg('paneId').trim(), arg('workspaceId').trim()]
  const prompt = PROMPT_TOOLS.includes(tool) && promptPreview(arg('text'))
  return {
    kind: 'tool',
    text: (typeof description === 'function' ? description(arg) : description) ?? tool,
    tool,
    ...(paneId && { paneId }),
    ...(workspaceId && { workspaceId }),
    ...(prompt && { prompt }),
  }
}
