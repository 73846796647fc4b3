import { sanitize } from './text.ts'
import { type Call, fault, ok, type Route, text } from './types.ts'

const TITLE_LENGTH = 80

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

const wake = async ({ deps }: Call, paneId: string): Promise<boolean> => (await deps.wakePane?.(paneId)) ?? false

/** What a program outside the windows can do with workspaces and panes. */
export const paneRoutes: Readonly<Record<string, Route>> = {
  'GET /workspaces': async ({ page }) => ok(await page('list', {})),

  'POST /workspaces': async ({ page, body }) => ok(await page('createWorkspace', body)),

  async 'POST /workspaces/active'({ page, body: { workspaceId } }) {
    await page('setActiveWorkspace', { workspaceId })
    return ok({ ok: true })
  },

  async 'POST /panes'(call) {
    const workspaceId = text(call.body.workspaceId) || call.callerWorkspace
    const background = await wantBackground(call, workspaceId)
    const { paneId } = await createPane(call, background, { ...call.body, workspaceId })
    return ok(background ? { paneId, background } : { paneId })
  },

  async 'POST /panes/close'({ page, body: { paneId } }) {
    await page('closePane', { paneId })
    return ok({ ok: true })
  },

  'POST /panes/agent': async ({ page, body }) =>
    text(body.paneId) ? ok(await page('switchPaneAgent', body)) : fault(400, 'нужен paneId'),

  async 'POST /panes/send'(call) {
    const { deps, body } = call
    const paneId = text(body.paneId)
    if (!paneId || typeof body.text !== 'string') return fault(400, 'нужны paneId и text')
    if (await wake(call, paneId)) await deps.prompts.waitForReady(paneId)
    return ok({ ok: true, alive: deps.sendText(paneId, body.text, body.enter !== false) })
  },

  async 'POST /panes/submit'(call) {
    const { deps, body, callerPane } = call
    const paneId = text(body.paneId) || callerPane
    const prompt = text(body.text)
    if (!paneId || !prompt) return fault(400, 'нужны paneId (или вызов из панели) и text')
    const woken = await wake(call, paneId)
    const skipWait = body.waitReady === false && !woken
    return ok({ ok: await deps.prompts.submitPrompt(paneId, prompt, deps.sendText, { skipWait }), paneId })
  },

  'POST /panes/buffer'({ deps, body }) {
    const paneId = text(body.paneId)
    return paneId ? ok({ paneId, buffer: deps.getBuffer(paneId) }) : fault(400, 'нужен paneId')
  },

  async 'POST /panes/title'({ page, body, callerPane }) {
    const paneId = text(body.paneId) || callerPane
    if (!paneId) return fault(400, 'нужен paneId (или вызов из панели агента)')
    const title = sanitize(text(body.title)).slice(0, TITLE_LENGTH)
    return title ? ok(await page('renamePane', { paneId, title })) : fault(400, 'нужен title')
  },
}
