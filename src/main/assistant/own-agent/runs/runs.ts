import { randomBytes } from 'node:crypto'
import { rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { StringDecoder } from 'node:string_decoder'
import { stdioServerEntry } from '#main/base/rpc'
import { asModel, findProgram, ownEnvironment, startProgram } from '#main/programs/chats'
import { claudeAccessDisabled } from '#main/programs/one-shot'
import { messageOf } from '#shared/base'
import { PRIVATE_FILE } from '#shared/platform'
import type { AgentRunRequest, AgentRunResult, AgentRuns } from '../agent-run.ts'
import { agentBriefing } from './briefing.ts'
import { type ParsedLine, parseClaudeLine, parseCodexLine } from './output.ts'
import { claudeArgs, codexLaunch, SERVER_NAME } from './programs.ts'

const LABELS = { claude: 'Claude Code', codex: 'Codex' }
const STOPPED = 'остановлено'
const NO_ACCESS = 'Your organization has disabled Claude subscription access for Claude Code'
const REJECTED_FLAG = /unknown option|unrecognized|invalid option|error: option|unexpected argument/i
const ERROR_LENGTH = 400
const MAX_TURNS = 400
/** A line that is longer is no record of the program's. */
const LINE_LENGTH = 20_000_000

interface Launch {
  args: string[]
  input: string
  env: Record<string, string>
  parse(line: string): ParsedLine
}

const failure = (error: string): AgentRunResult => ({ ok: false, summary: '', toolCalls: 0, error })

/** Calls `take` with each line of the output, the last one included. */
function readLines(output: NodeJS.ReadableStream, take: (line: string) => void): () => void {
  const decoder = new StringDecoder('utf8')
  let rest = ''
  output.on('data', (piece: Buffer) => {
    const lines = (rest + decoder.write(piece)).split('\n')
    rest = lines.pop() ?? ''
    for (const line of lines) take(line)
    if (rest.length > LINE_LENGTH) rest = ''
  })
  return () => take(rest + decoder.end())
}

class Run {
  private isStopped = false
  private kill?: () => void

  stop(): void {
    this.isStopped = true
    this.kill?.()
  }

  async start(request: AgentRunRequest): Promise<AgentRunResult> {
    const { engine } = request
    const path = await findProgram(engine, { env: ownEnvironment() })
    if (!path) return failure(`${LABELS[engine]} не найден — выбери другой движок YeltoAgent в настройках`)
    return engine === 'claude' ? this.claude(path, request) : this.codex(path, request)
  }

  private async claude(path: string, request: AgentRunRequest): Promise<AgentRunResult> {
    const { cwd, mcpUrl, env, task } = request
    const tag = randomBytes(4).toString('hex')
    const [configFile, briefFile] = [join(cwd, `yelt-mcp-${tag}.json`), join(cwd, `yelt-brief-${tag}.txt`)]
    const launch = (legacy: boolean): Launch => {
      const options = { ...request, configFile, briefFile, legacy, maxTurns: turnsOf(request) }
      return { args: claudeArgs({ ...options, model: modelOf(request) }), input: task, env, parse: parseClaudeLine }
    }
    try {
      const servers = { mcpServers: { [SERVER_NAME]: stdioServerEntry({ url: mcpUrl }) } }
      // It holds the run's token.
      await writeFile(configFile, JSON.stringify(servers), { mode: PRIVATE_FILE })
      await writeFile(briefFile, agentBriefing(), { mode: PRIVATE_FILE })
      const { flagRejected, ...result } = await this.attempt(path, request, launch(false))
      if (!flagRejected) return result
      console.log('[YeltoAgent] CLI не понял флаги сужения инструментов — повтор без них')
      const { flagRejected: _, ...second } = await this.attempt(path, request, launch(true))
      return second
    } finally {
      for (const file of [configFile, briefFile]) await rm(file, { force: true }).catch(() => {})
    }
  }

  private async codex(path: string, request: AgentRunRequest): Promise<AgentRunResult> {
    const { args, env } = codexLaunch(request.mcpUrl, { ...request, model: modelOf(request) })
    const input = `${agentBriefing()}\n\nЗАДАЧА ЧЕЛОВЕКА:\n${request.task}`
    const seen = new Set<string>()
    const parse = (line: string) => parseCodexLine(line, seen)
    const launch = { args, input, env: { ...request.env, ...env }, parse }
    const { flagRejected: _, ...result } = await this.attempt(path, request, launch)
    return result
  }

  private async attempt(
    path: string,
    { engine, cwd, onEvent }: AgentRunRequest,
    launch: Launch,
  ): Promise<AgentRunResult & { flagRejected?: boolean }> {
    if (this.isStopped) return failure(STOPPED)
    const program = startProgram(path, launch.args, { cwd, env: { ...ownEnvironment(), ...launch.env } })
    this.kill = program.kill
    let summary: string | undefined
    let hasFailed = false
    let noAccess = false
    let toolCalls = 0
    const isNotice = (text: string) => engine === 'claude' && claudeAccessDisabled(text)

    const readRest = readLines(program.stdout, (line) => {
      // Later the words may stand in what a tool has answered.
      noAccess ||= toolCalls === 0 && isNotice(line)
      const { steps, result, failed = false } = launch.parse(line)
      if (result !== undefined) {
        summary = result.trim()
        hasFailed = failed
      }
      for (const step of steps) {
        if (step.kind === 'tool') toolCalls++
        // After a stop nothing more is told, though the program may still print.
        if (!this.isStopped && !isNotice(step.text)) onEvent(step)
      }
    })
    program.closeInput(launch.input)
    const { code, stderr } = await program.exited
    readRest()
    noAccess ||= isNotice(stderr)

    const ok = !noAccess && !hasFailed && (code === 0 || (summary !== undefined && code !== null))
    const result = { ok, summary: summary ?? '', toolCalls }
    if (ok) return result
    const reason = summary || stderr.slice(0, ERROR_LENGTH) || `агент завершился с кодом ${code}`
    const error = this.isStopped ? STOPPED : noAccess ? NO_ACCESS : reason
    const flagRejected = !this.isStopped && summary === undefined && toolCalls === 0 && REJECTED_FLAG.test(stderr)
    return { ...result, error, flagRejected }
  }
}

const modelOf = ({ model }: AgentRunRequest) => asModel(model) ?? ''
const turnsOf = ({ maxTurns }: AgentRunRequest) => Math.min(MAX_TURNS, Math.max(1, Math.round(maxTurns)))

export function createAgentRuns(): AgentRuns {
  let current: Run | undefined
  return {
    async run(request) {
      current?.stop()
      const run = new Run()
      current = run
      try {
        return await run.start(request)
      } catch (error) {
        return failure(messageOf(error))
      } finally {
        if (current === run) current = undefined
      }
    },
    abort() {
      current?.stop()
      current = undefined
    },
    busy: () => current !== undefined,
  }
}
