import { resolve } from 'node:path'
import type { ExtensionTool } from '#shared/library/items'
import { sha256 } from '#shared/platform'
import type { Ask } from '../manager/questions.ts'
import type { Runs } from '../manager/runs.ts'
import type { ExtensionRecord, ExtensionStore, PackageChecks } from '../packages/index.ts'

export interface OfferedTool {
  /** Unique among the tools of all extensions. */
  name: string
  extension: string
  tool: ExtensionTool
}

/** One call of an agent program. `signal` ends with the call's session or connection. */
export interface ToolRequest {
  /** The folder that the agent works for. */
  root: string
  name: string
  input: unknown
  signal: AbortSignal
}

export interface ToolCallDeps {
  store: Pick<ExtensionStore, 'records' | 'get'>
  runs: Runs
  checks: Pick<PackageChecks, 'validate'>
  ask: Ask
}

/** An agent leaves out for good what it takes for refused, and the user would never hear of it. */
const NOBODY_CAME =
  'Пользователь не ответил на запрос, действие не выполнено. Он не отказывал: повтори вызов позже или скажи ему в ответе, что нужно разрешить.'

const nameOf = (extension: string, tool: string) => `ext_${sha256(extension).slice(0, 16)}__${tool}`

const toolsIn = ({ manifest: { id, tools = [] } }: ExtensionRecord): OfferedTool[] =>
  tools.map((tool) => ({ name: nameOf(id, tool.id), extension: id, tool }))

/** The tools that extensions offer to agents, each call of which the user allows. */
export function createToolCalls({ store, runs, checks, ask }: ToolCallDeps) {
  /** Only for exactly a folder that the user has opened to the extension's tools. */
  function list(root: string): OfferedTool[] {
    const folder = resolve(root)
    return store
      .records()
      .filter(
        ({ enabled, grants, agentRoots }) => enabled && grants.includes('agentTools') && agentRoots.includes(folder),
      )
      .flatMap(toolsIn)
  }

  async function call({ root, name, input, signal }: ToolRequest): Promise<unknown> {
    const find = () => list(root).find((offered) => offered.name === name)
    const found = find()
    if (!found) throw new Error('Инструмент недоступен в этом рабочем пространстве')
    const { extension, tool } = found
    await checks.validate(tool.inputSchema, input)
    const title = `${store.get(extension).manifest.name}: ${tool.title}`
    const detail = `Запрос агента из ${root}\nТип: ${tool.effect}\n${JSON.stringify(input, null, 2)}`
    const isAllowed = await ask({ title, detail, signal })
    if (!isAllowed && !signal.aborted) {
      throw new Error(isAllowed === undefined ? NOBODY_CAME : 'Действие отменено пользователем')
    }
    // Another version may ask for more, or the user has taken back what he allowed while the question was open.
    if (signal.aborted || find()?.tool !== tool) throw new Error('Доступ отозван')
    const runtime = await runs.activate(extension)
    if (signal.aborted) throw new Error('Сессия отозвана')
    const value = await runtime.invoke('tool', tool.id, input)
    if (tool.outputSchema) await checks.validate(tool.outputSchema, value)
    return value
  }

  return { list, call }
}
