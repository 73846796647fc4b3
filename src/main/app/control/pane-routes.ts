import { textOrEmpty } from '#shared/base'
import { aFlag, aListOf, aNumber, anObject, aPaneKind, aTerminalKind, aText, checked, oneOf } from './checked-body.ts'
import { sanitize } from './text.ts'
import { type Call, fault, ok, type Route } from './types.ts'

const TITLE_LENGTH = 80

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
    tabs: aListOf(anObject({ url: aText, title: aText })),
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

/** The page's own commands take an unknown id without a word, which a caller from outside would take for success. */
async function listWorkspaces({ page }: Call) {
  const { workspaces } = await page('list', {})
  return workspaces as { id: string; panes: { id: string }[] }[]
}

/** Whether a new pane must leave the user where he is. */
export async function wantBackground({ body, page }: Call, workspaceId: string): Promise<boolean> {
  if (typeof body.background === 'boolean') return body.background
  if (body.activate === true || !workspaceId) return false
  try {
    const { activeWorkspaceId } = await page('list', {})
    return Boolean(activeWorkspaceId) && activeWorkspaceId !== workspaceId
  } catch {
    return false // creating the pane will tell what is wrong
  }
}

export const createPane = (call: Call, background: boolean, payload: object) =>
  call.page(background ? 'createPaneBackground' : 'createPane', payload)

/** What a program outside the windows can do with workspaces and panes. */
export const paneRoutes: Readonly<Record<string, Route>> = {
  'GET /workspaces': async ({ page }) => ok(await page('list', {})),

  'POST /workspaces': checked(NEW_WORKSPACE, async ({ page, body }) => ok(await page('createWorkspace', body))),

  async 'POST /workspaces/active'(call) {
    const workspaceId = textOrEmpty(call.body.workspaceId)
    const known = (await listWorkspaces(call)).some(({ id }) => id === workspaceId)
    if (!known) return fault(404, `воркспейс не найден: ${workspaceId}`)
    await call.page('setActiveWorkspace', { workspaceId })
    return ok({ ok: true })
  },

  'POST /panes': checked(NEW_PANE, async (call) => {
    const workspaceId = textOrEmpty(call.body.workspaceId) || call.callerWorkspace
    const background = await wantBackground(call, workspaceId)
    const { paneId } = await createPane(call, background, { ...call.body, workspaceId })
    return ok(background ? { paneId, background } : { paneId })
  }),

  async 'POST /panes/close'(call) {
    const paneId = textOrEmpty(call.body.paneId)
    const known = (await listWorkspaces(call)).some(({ panes }) => panes.some(({ id }) => id === paneId))
    if (!known) return fault(404, `панель не найдена: ${paneId}`)
    await call.page('closePane', { paneId })
    return ok({ ok: true })
  },

  'POST /panes/agent': checked(AGENT_SWITCH, async ({ deps, page, body }) => {
    const paneId = textOrEmpty(body.paneId)
    if (!paneId) return fault(400, 'нужен paneId')
    const answer = await page('switchPaneAgent', body)
    if (body.bindOnly === true || answer.respawned === true) return ok(answer)
    // No window shows the pane, and its old program would go on under the new one's name.
    return ok({ ...answer, respawned: await deps.restartPane(paneId) })
  }),

  async 'POST /panes/send'(call) {
    const { deps, body } = call
    const paneId = textOrEmpty(body.paneId)
    if (!paneId || typeof body.text !== 'string') return fault(400, 'нужны paneId и text')
    if (await deps.wakePane(paneId)) await deps.prompts.waitForReady(paneId)
    const refusal = await deps.prompts.keysRefusal(paneId)
    if (refusal) return fault(409, refusal)
    return ok({ ok: true, alive: deps.sendText(paneId, body.text, body.enter !== false) })
  },

  async 'POST /panes/submit'(call) {
    const { deps, body, callerPane } = call
    const paneId = textOrEmpty(body.paneId) || callerPane
    const prompt = textOrEmpty(body.text)
    if (!paneId || !prompt) return fault(400, 'нужны paneId (или вызов из панели) и text')
    const woken = await deps.wakePane(paneId)
    const skipWait = body.waitReady === false && !woken
    const isSent = await deps.prompts.submitPrompt(paneId, prompt, deps.sendText, { skipWait })
    return ok({ ok: isSent, paneId, reason: isSent ? undefined : deps.prompts.takeSubmitRefusal(paneId) })
  },

  'POST /panes/buffer'({ deps, body }) {
    const paneId = textOrEmpty(body.paneId)
    return paneId ? ok({ paneId, buffer: deps.getBuffer(paneId) }) : fault(400, 'нужен paneId')
  },

  async 'POST /panes/title'({ page, body, callerPane }) {
    const paneId = textOrEmpty(body.paneId) || callerPane
    if (!paneId) return fault(400, 'нужен paneId (или вызов из панели агента)')
    const title = sanitize(textOrEmpty(body.title)).slice(0, TITLE_LENGTH)
    return title ? ok(await page('renamePane', { paneId, title })) : fault(400, 'нужен title')
  },
}
