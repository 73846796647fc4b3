import { randomBytes } from 'node:crypto'
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { stdioServerEntry } from '#main/base/rpc'
import { asModel } from '#main/programs/chats'
import {
  ACCESS_DISABLED,
  claudeAccessDisabled,
  failedAnswer,
  findEngine,
  optionRejected,
  runToEnd,
} from '#main/programs/one-shot'
import { PRIVATE_FILE, userMessage } from '#shared/platform'
import { HARNESS_CAPS } from '#shared/programs/harness'
import type { AgentRunRequest, AgentRunResult, AgentRuns } from '../agent-run.ts'
import { agentBriefing } from './briefing.ts'
import { lineParser, NO_TURNS_LEFT } from './output.ts'
import { claudeRunArgs, codexLaunch, SERVER_NAME, TOOL_TIMEOUT_S } from './programs.ts'

const STOPPED = 'остановлено'
const ERROR_LENGTH = 400
const MAX_TURNS = 400

interface Launch {
  args: string[]
  input: string
  env: Record<string, string>
}

const failure = (error: string): AgentRunResult => ({ ok: false, summary: '', toolCalls: 0, error })

async function run(request: AgentRunRequest, signal: AbortSignal): Promise<AgentRunResult> {
  const { engine } = request
  const path = await findEngine(engine)
  if (!path) return failure(`${HARNESS_CAPS[engine].label} не найден — выберите другой движок YeltoAgent в настройках`)
  const { flagRejected: _, ...result } = await (engine === 'claude' ? runClaude : runCodex)(path, request, signal)
  return result
}

async function runClaude(path: string, request: AgentRunRequest, signal: AbortSignal) {
  const { cwd, mcpUrl, env, task } = request
  const tag = randomBytes(4).toString('hex')
  const [configFile, briefFile] = [join(cwd, `yelt-mcp-${tag}.json`), join(cwd, `yelt-brief-${tag}.txt`)]
  const options = { ...request, configFile, briefFile, maxTurns: turnsOf(request), model: modelOf(request) }
  const launch = (legacy: boolean) => ({ args: claudeRunArgs({ ...options, legacy }), input: task, env })
  try {
    const server = { ...stdioServerEntry({ url: mcpUrl }), timeout: TOOL_TIMEOUT_S * 1000 }
    const servers = { mcpServers: { [SERVER_NAME]: server } }
    // The configuration holds the run's token.
    await writeFile(configFile, JSON.stringify(servers), { mode: PRIVATE_FILE })
    await writeFile(briefFile, agentBriefing(), { mode: PRIVATE_FILE })
    const first = await attempt(path, request, launch(false), signal)
    if (!first.flagRejected) return first
    console.log('[YeltoAgent] CLI не понял флаги сужения инструментов — повтор без них')
    return await attempt(path, request, launch(true), signal)
  } finally {
    for (const file of [configFile, briefFile]) await rm(file, { force: true }).catch(() => {})
  }
}

function runCodex(path: string, request: AgentRunRequest, signal: AbortSignal) {
  const { args, env } = codexLaunch(request.mcpUrl, { ...request, model: modelOf(request) })
  const input = `${agentBriefing()}\n\nЗАДАЧА ЧЕЛОВЕКА:\n${request.task}`
  return attempt(path, request, { args, input, env: { ...request.env, ...env } }, signal)
}

async function attempt(
  path: string,
  request: AgentRunRequest,
  launch: Launch,
  stopped: AbortSignal,
): Promise<AgentRunResult & { flagRejected?: boolean }> {
  if (stopped.aborted) return failure(STOPPED)
  const { engine, cwd, onEvent } = request
  // Claude Code keeps to its number of turns by itself.
  let turnsLeft = engine === 'claude' ? Number.POSITIVE_INFINITY : turnsOf(request)
  const ceiling = new AbortController()
  const signal = AbortSignal.any([stopped, ceiling.signal])
  const parse = lineParser(engine)
  let summary: string | undefined
  let hasFailed = false
  let noAccess = false
  let toolCalls = 0
  const isNotice = (text: string) => engine === 'claude' && claudeAccessDisabled(text)

  function onLine(line: string) {
    // Later the words may stand in what a tool has answered.
    noAccess ||= toolCalls === 0 && isNotice(line)
    const { steps, result, failed } = parse(line)
    if (result !== undefined) {
      summary = result.trim()
      hasFailed = failed
    }
    for (const step of steps) {
      // The last words may still come.
      if (turnsLeft-- <= 0 && step.kind === 'tool') return ceiling.abort()
      if (step.kind === 'tool') toolCalls++
      // After a stop nothing more is told, though the program may still print.
      if (!signal.aborted && !isNotice(step.text)) onEvent(step)
    }
  }
  const { code, stderr } = await runToEnd(path, { ...launch, engine, cwd, signal, onLine })
  noAccess ||= isNotice(stderr)

  const ok = !noAccess && !hasFailed && !signal.aborted && (code === 0 || (summary !== undefined && code !== null))
  const result = { ok, summary: summary ?? '', toolCalls }
  if (ok) return result
  // What the agent has reported before its program was killed is no reason of the program.
  const why = () => failedAnswer(engine, summary || stderr.slice(0, ERROR_LENGTH), `агент завершился с кодом ${code}`)
  const said = summary && !hasFailed ? { error: summary } : why()
  const error = stopped.aborted ? STOPPED : signal.aborted ? NO_TURNS_LEFT : noAccess ? ACCESS_DISABLED : undefined
  const flagRejected = !signal.aborted && summary === undefined && toolCalls === 0 && optionRejected(stderr)
  return { ...result, ...(error ? { error } : said), flagRejected }
}

const modelOf = ({ model }: AgentRunRequest) => asModel(model) ?? ''
const turnsOf = ({ maxTurns }: AgentRunRequest) => Math.min(MAX_TURNS, Math.max(1, Math.round(maxTurns)))

export function createAgentRuns(): AgentRuns {
  let current: AbortController | undefined
  return {
    async run(request) {
      current?.abort()
      const stop = new AbortController()
      current = stop
      try {
        return await run(request, stop.signal)
      } catch (error) {
        return failure(userMessage(error))
      } finally {
        if (current === stop) current = undefined
      }
    },
    abort() {
      current?.abort()
      current = undefined
    },
    busy: () => current !== undefined,
  }
}
