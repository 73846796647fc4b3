import type { SubmitOptions } from '#main/programs/pane-hands'
import { type AgentRecord, type AgentRegistry, agentView } from '#main/programs/sub-agents'
import { foldSpaces, textOrEmpty } from '#shared/base'
import type { PaneKind } from '#shared/window/state'
import { aTerminalKind, aText, checked, orEmpty } from './checked-body.ts'
import { createPane, wantBackground } from './pane-routes.ts'
import { sanitize } from './text.ts'
import { type Call, fault, ok, type Route } from './types.ts'

const UNDELIVERED = '[control] промпт не доехал до панели:'
/** The user may take his time over a question of the agent, such as whether he trusts its folder, or over a draft. */
const HUMANS_TIME = Number.POSITIVE_INFINITY

/** The caller doesn't wait for the outcome, so the pane itself tells why it got nothing. Answers that reason. */
async function give({ deps }: Call, paneId: string, text: string, options: SubmitOptions): Promise<string | undefined> {
  const given = await deps.paneHands.submit(paneId, text, { ...options, behindDraft: true })
  if (given.ok) return undefined
  console.error(UNDELIVERED, paneId, given.reason)
  if (deps.terminals.has(paneId)) deps.terminals.notePane(paneId, `Не отправлено агенту: ${given.reason}`)
  return given.reason
}

async function spawn(call: Call, given: { agent?: PaneKind | ''; title?: string }) {
  const { body, agents, callerPane } = call
  const workspaceId = textOrEmpty(body.workspaceId) || call.callerWorkspace
  if (!workspaceId) return fault(400, 'нет workspaceId (и нет YELTO_WORKSPACE_ID)')
  const prompt = textOrEmpty(body.prompt)
  if (!prompt) return fault(400, 'нужен prompt')

  const background = await wantBackground(call, workspaceId)
  const title = given.title || undefined
  const { paneId } = await createPane(call, background, {
    workspaceId,
    agent: given.agent || 'claude',
    title,
    mode: 'grid',
    activate: !background,
  })
  if (!paneId) throw new Error('панель не создана')
  const record = agents.register({
    paneId,
    workspaceId,
    title,
    prompt,
    isLoop: body.loop === true,
    orchestratorPaneId: callerPane || undefined,
    origin: 'control',
    background,
  })
  const submitted = body.submit === true
  if (submitted) void handOver(call, record)
  return ok({ agentId: record.agentId, paneId, workspaceId, background, submitted })
}

/** Who has started the agent would wait for ever for one that never got its task. */
async function handOver(call: Call, record: AgentRecord) {
  const reason = await give(call, record.paneId, record.prompt, { wait: HUMANS_TIME })
  if (reason) settle(call, record, { status: 'error', error: `задача не передана: ${reason}` })
}

const spoken = (value: unknown): string =>
  sanitize(typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? ''))

/** The outcome as the orchestrating agent reads it in its input line. */
function outcomeLine({ title, agentId, status, result, error }: AgentRecord, peers: readonly AgentRecord[]): string {
  const verb = status === 'error' ? 'ОШИБКА' : 'готово'
  const statuses = peers.map((peer) => `${peer.title}#${peer.agentId}:${peer.status}`).join(', ')
  return foldSpaces(
    `[YeltoCode] Сабагент ${title}#${agentId} — ${verb}: ${spoken(result) || spoken(error)}. Статусы: ${sanitize(statuses)}.`,
  )
}

/** The user's draft or an open question only delays the outcome, for as long as the pane that waits for it is there. */
async function tellOutcome(call: Call, paneId: string, line: string) {
  const gone = new AbortController()
  const forget = call.deps.terminals.on('gone', (id) => id === paneId && gone.abort())
  const options = { wait: HUMANS_TIME, signal: gone.signal, skipWait: true, forAgent: true }
  await give(call, paneId, line, options).finally(forget)
}

/** Notes what the agent has come to, and tells its end to the one that has started it. */
function settle(call: Call, record: AgentRecord, outcome: Parameters<AgentRegistry['report']>[1]) {
  const { agents } = call
  agents.report(record, outcome)
  const { orchestratorPaneId, workspaceId, status } = record
  if (!orchestratorPaneId || (status !== 'done' && status !== 'error')) return
  void tellOutcome(call, orchestratorPaneId, outcomeLine(record, agents.list(workspaceId)))
}

function report(call: Call) {
  const { body, agents, callerPane } = call
  if (!callerPane) return fault(400, 'нет x-yelto-pane (запусти из панели агента)')
  const record = agents.ofPane(callerPane)
  if (!record) return fault(404, 'панель не зарегистрирована как агент')
  const status = textOrEmpty(body.status) || 'done'
  settle(call, record, { status, result: body.result, error: body.error })
  return ok({ ok: true, agentId: record.agentId, status })
}

/** Agents that start agents, and learn what became of them. */
export const agentRoutes: Readonly<Record<string, Route>> = {
  'GET /agents': ({ agents, query }) => ok({ agents: agents.list(query.get('workspace') ?? undefined).map(agentView) }),

  'POST /agents/spawn': checked({ workspaceId: aText, agent: orEmpty(aTerminalKind), title: aText }, spawn),

  async 'POST /agents/wait-ready'({ deps, body, callerPane }) {
    const paneId = textOrEmpty(body.paneId) || callerPane
    if (!paneId) return fault(400, 'нужен paneId')
    return ok({ ok: true, paneId, viaHook: await deps.harness.prompts.waitForReady(paneId) })
  },

  'POST /agents/report': report,
  'POST /agents/done': report,
}
