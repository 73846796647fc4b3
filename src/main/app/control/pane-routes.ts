import type { CommandPayload } from '#bridge'
import { existingFolder } from '#main/base/path-guards'
import { redactLoginTokens } from '#main/programs/network'
import { oneOf as formOneOf, messageOf, textOrEmpty } from '#shared/base'
import { aFlag, aListOf, aNumber, anObject, aPaneKind, aTerminalKind, aText, checked, oneOf } from './checked-body.ts'
import { sanitize } from './text.ts'
import { type Call, fault, ok, type Route } from './types.ts'

const TITLE_LENGTH = 80
/** A caller waits for the user's answer to a question as long as for a program that starts. */
const ANSWER_MS = 20_000

const PANE = { agent: aPaneKind, model: aText, effort: aText, title: aText }
const NEW_WORKSPACE = { name: aText, root: aText, panes: aListOf(anObject(PANE)) }
const NEW_PANE = {
  ...PANE,
  workspaceId: aText,
  mode: aText,
  command: aText,
  engineId: aText,
  browser: anObject({
    scope: oneOf('workspace', 'pane'),
    boundPaneId: aText,
    profileId: aText,
    tabs: aListOf(anObject({ url: aText, title: aText }, 'url')),
    activeIndex: aNumber,
  }),
}
const AGENT_SWITCH = {
  agent: aTerminalKind,
  bindOnly: aFlag,
  patch: anObject({
    agent: aTerminalKind,
    customCommand: aText,
    engineId: aText,
    agentSessionId: aText,
    resume: aFlag,
  }),
}

/** Any other word means the same as these two: beside the active pane. */
const asMode = formOneOf(['grid', 'column'], 'row')

/** The page's own commands take an unknown id without a word, which a caller from outside would take for success. */
const listWorkspaces = async ({ deps }: Call) => (await deps.shell.inPage('list', {})).workspaces

/** Whether a new pane must leave the user where he is. */
export async function wantBackground({ body, deps }: Call, workspaceId: string): Promise<boolean> {
  if (typeof body.background === 'boolean') return body.background
  if (body.activate === true || !workspaceId) return false
  try {
    const { activeWorkspaceId } = await deps.shell.inPage('list', {})
    return Boolean(activeWorkspaceId) && activeWorkspaceId !== workspaceId
  } catch {
    return false // creating the pane will tell what is wrong
  }
}

export const createPane = ({ deps }: Call, background: boolean, pane: CommandPayload<'createPane'>) =>
  deps.shell.inPage(background ? 'createPaneBackground' : 'createPane', pane)

/** What a program outside the windows can do with workspaces and panes. */
export const paneRoutes: Readonly<Record<string, Route>> = {
  'GET /workspaces': async ({ deps }) => ok(await deps.shell.inPage('list', {})),

  'POST /workspaces': checked(NEW_WORKSPACE, async ({ deps }, wanted) => {
    const problem = wanted.root && (await existingFolder(wanted.root).then(() => '', messageOf))
    return problem ? fault(400, problem) : ok(await deps.shell.inPage('createWorkspace', wanted))
  }),

  async 'POST /workspaces/active'(call) {
    const workspaceId = textOrEmpty(call.body.workspaceId)
    const known = (await listWorkspaces(call)).some(({ id }) => id === workspaceId)
    if (!known) return fault(404, `воркспейс не найден: ${workspaceId}`)
    const { shown } = await call.deps.shell.inPage('setActiveWorkspace', { workspaceId })
    return ok(shown ? { ok: true } : { ok: true, shown })
  },

  'POST /panes': checked(NEW_PANE, async (call, { mode, ...pane }) => {
    const workspaceId = pane.workspaceId || call.callerWorkspace
    const background = await wantBackground(call, workspaceId)
    const { paneId } = await createPane(call, background, {
      ...pane,
      workspaceId,
      ...(mode && { mode: asMode(mode) }),
      ...(call.body.activate === false && { activate: false }),
    })
    return ok(background ? { paneId, background } : { paneId })
  }),

  async 'POST /panes/close'(call) {
    const paneId = textOrEmpty(call.body.paneId)
    const known = (await listWorkspaces(call)).some(({ panes }) => panes.some(({ id }) => id === paneId))
    if (!known) return fault(404, `панель не найдена: ${paneId}`)
    const { left } = await call.deps.shell.inPage('closePane', { paneId })
    return ok({ ok: true, ...(left && { left }) })
  },

  'POST /panes/agent': checked(AGENT_SWITCH, async ({ deps, body }, change) => {
    const paneId = textOrEmpty(body.paneId)
    if (!paneId) return fault(400, 'нужен paneId')
    const tellEnded = await deps.paneHands.ending(paneId)
    const answer = await deps.shell.inPage('switchPaneAgent', { ...change, paneId })
    if (answer.respawned) tellEnded()
    if (change.bindOnly || answer.respawned) return ok(answer)
    // No window shows the pane, and its old program would go on under the new one's name.
    const isWanted = deps.terminals.has(paneId) || deps.terminals.isLaunching(paneId)
    return ok({ ...answer, respawned: isWanted && (await deps.paneHands.change('respawnPane', { paneId })) })
  }),

  async 'POST /panes/send'(call) {
    const { deps, body } = call
    const paneId = textOrEmpty(body.paneId)
    if (!paneId || typeof body.text !== 'string') return fault(400, 'нужны paneId и text')
    const pressed = await deps.paneHands.press(paneId, { text: body.text, enter: body.enter !== false })
    if (pressed.ok) return ok({ ok: true, alive: true })
    return pressed.asksForTrust ? fault(409, pressed.reason) : ok({ ok: true, alive: false, reason: pressed.reason })
  },

  async 'POST /panes/submit'(call) {
    const { deps, body, callerPane } = call
    const paneId = textOrEmpty(body.paneId) || callerPane
    const prompt = textOrEmpty(body.text)
    if (!paneId || !prompt) return fault(400, 'нужны paneId (или вызов из панели) и text')
    const options = body.waitReady === false ? { skipWait: true } : { wait: ANSWER_MS }
    return ok({ ...(await deps.paneHands.submit(paneId, prompt, options)), paneId })
  },

  'POST /panes/buffer'({ deps, body }) {
    const paneId = textOrEmpty(body.paneId)
    if (!paneId) return fault(400, 'нужен paneId')
    return ok({ paneId, buffer: redactLoginTokens(deps.terminals.getBuffer(paneId)) })
  },

  async 'POST /panes/title'({ deps, body, callerPane }) {
    const paneId = textOrEmpty(body.paneId) || callerPane
    if (!paneId) return fault(400, 'нужен paneId (или вызов из панели агента)')
    const title = sanitize(textOrEmpty(body.title)).slice(0, TITLE_LENGTH)
    return title ? ok(await deps.shell.inPage('renamePane', { paneId, title })) : fault(400, 'нужен title')
  },
}
