import { askUser } from '#pages/kit/ui'
import { usePaneRuntimeStore } from '#pages/model/pane-runtime'
import { asksUser, endedByRestart, isInTurn, mayRestart } from '#pages/model/statuses'
import { useStore } from '#pages/model/workspaces'
import { restartPane } from '#pages/programs/terminal'
import { serialQueue } from '#shared/base'
import type { AgentStatus } from '#shared/programs/harness'
import { CLAUDE_ROUTER_ID } from '#shared/programs/network'
import type { Pane } from '#shared/window/state'
import type { Program } from './agent-label.ts'

const SAVED = 'Сохранено: применится при следующем запуске панели.'
export const ELSEWHERE = 'Этот терминал открыт в другом окне — перезапустите его там.'

/** Told of no rights, Codex goes on in a conversation with those that it had there, be it all of them. */
const CODEX_OWN = 'acceptEdits'
const KEEPS_OLD = 'Сам Codex оставил бы беседе прежние права, поэтому выбран его обычный режим — «авто-правки».'

/** Told of no model, both programs go on in a conversation with the one that it had there. */
const KEEPS_MODEL =
  'Начатая беседа останется на прежней модели: «авто» подействует в новой. Чтобы сменить её здесь, выберите модель по имени.'
/** The same of the effort, in Codex only. */
const KEEPS_EFFORT =
  'Начатая беседа останется на прежних усилиях: «авто» подействует в новой. Чтобы сменить их здесь, выберите уровень.'

export interface AgentSetting {
  workspaceId: string
  pane: Pane
  program: Program
  /** Whether a process runs; nothing while that isn't known. */
  live: boolean | undefined
  /** Asked at each step: the agent goes on meanwhile. */
  status(): AgentStatus | undefined
}

export function setModel({ workspaceId, pane, live }: AgentSetting, model: string): string {
  useStore.getState().setPaneAgentOpts(workspaceId, pane.id, { model })
  if (!model && pane.model && pane.conversationId) return KEEPS_MODEL
  return live ? 'Модель сменится после перезапуска — кнопка ниже.' : SAVED
}

/** The next choice waits until the command for the last one has gone from the input box. */
const commands = serialQueue()

/** A command typed into an open question or list would answer it, and one behind a draft would send that off. */
async function takesCommand({ pane, status }: AgentSetting, command: string): Promise<boolean> {
  if (status() === 'waiting' || !(await yelto.ptyInputEmpty(pane.id))) return false
  return (await yelto.paneSubmit(pane.id, command, false, true)).ok
}

/** Claude Code takes another effort while it runs. */
export async function setEffort(setting: AgentSetting, effort: string): Promise<string> {
  const { workspaceId, pane, program, live, status } = setting
  useStore.getState().setPaneAgentOpts(workspaceId, pane.id, { effort })
  if (program.id === 'codex' && !effort && pane.effort && pane.conversationId) return KEEPS_EFFORT
  if (!live) return SAVED
  const give = () => takesCommand(setting, `/effort ${effort}`)
  const isTaken = program.id === 'claude' && effort && (await commands.run(give).catch(() => false))
  if (!isTaken) return 'Усилия применятся после перезапуска — кнопка ниже.'
  usePaneRuntimeStore.getState().noteOptions(pane.id, { effort })
  return status() === 'working'
    ? 'Команда /effort отправлена — агент выполнит её после текущего ответа.'
    : 'Усилия применены сразу — команда /effort ушла в агента.'
}

/** Nothing when the user declined. */
export async function setPermissionMode(
  { workspaceId, pane, program, live }: AgentSetting,
  permissionMode: string,
): Promise<string | undefined> {
  if (permissionMode === 'bypassPermissions') {
    const text = `Режим «без спроса» для «${pane.title}»?\n\n${program.label} перестанет спрашивать разрешение НА ВСЁ: правки и удаление файлов, запуск любых команд, обращения в сеть. Включайте только для папок, содержимое которых не жалко.`
    if (!(await askUser({ text, confirm: 'Включить', danger: true }))) return
  }
  const keepsOld = program.id === 'codex' && permissionMode === '' && Boolean(pane.permissionMode)
  useStore.getState().setPaneAgentOpts(workspaceId, pane.id, { permissionMode: keepsOld ? CODEX_OWN : permissionMode })
  const when = live ? 'Режим прав применится после перезапуска — кнопка ниже.' : SAVED
  return keepsOld ? `${KEEPS_OLD} ${when}` : when
}

export function setAccount(
  { workspaceId, pane, live }: AgentSetting,
  { id, builtin, ready }: { id: string; builtin?: boolean; ready?: boolean },
  isDefault: boolean,
): string {
  useStore.getState().setPaneAgentOpts(workspaceId, pane.id, { accountId: isDefault ? '' : id })
  if (!ready && id === CLAUDE_ROUTER_ID) {
    return 'Yelto Router работает по аккаунту YeltoCode — войдите в него (Настройки → Аккаунт).'
  }
  if (!ready && !builtin) return 'У этого аккаунта ещё нет входа — нажмите «Войти» в настройках (Прокси и аккаунты).'
  return live ? 'Аккаунт сменится после перезапуска — кнопка ниже.' : SAVED
}

/** Why the pane wasn't restarted; the empty text when it was, nothing when the user declined. */
export async function restart({ pane }: AgentSetting): Promise<string | undefined> {
  if (isInTurn(pane.id)) {
    const running = await endedByRestart(pane.id)
    const state = asksUser(pane.id) ? 'ждёт вас' : 'сейчас работает'
    const turn = `Агент в «${pane.title}» ${state}. Перезапустить терминал? Незаконченный ответ прервётся.`
    const text = running ? `${running} Всё, что там идёт, прервётся.\n${turn}` : turn
    if (!(await askUser({ text, confirm: 'Перезапустить', danger: true }))) return
  } else if (!(await mayRestart(pane.id))) return
  return (await restartPane(pane.id, { byUser: true })) ? '' : ELSEWHERE
}
