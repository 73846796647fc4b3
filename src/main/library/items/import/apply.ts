import { join } from 'node:path'
import {
  claudeConfigJson,
  codexHome,
  locate,
  outputOf,
  profileEnv,
  readOptional,
  reviseForeignText,
} from '#main/base/platform'
import { foldSpaces, messageOf } from '#shared/base'
import type { ImportApplyResult, ImportServer, SkillAgent } from '#shared/library/items'
import { platform } from '#shared/platform'
import { HARNESS_CAPS } from '#shared/programs/harness'
import type { FindClaude } from '../claude-program.ts'
import { configuredServer } from '../install/server-config.ts'
import { redactText } from '../recipe.ts'
import { codexServers } from './configurations.ts'
import { withStandIns } from './secrets.ts'

const TIMEOUT_MS = 60_000
const MOST_SHOWN = 300

const UNSAFE = 'Спецсимволы в значениях — добавьте сервер вручную'
const NO_HEADERS = 'Codex из командной строки не принимает заголовки — добавьте в config.toml вручную'
const NO_SSE = 'Codex не подключается по SSE — возьмите адрес сервера для Streamable HTTP'

export interface ApplyDeps {
  /** The environment in which an agent program may run, as far as the network goes. */
  route(agent: SkillAgent): Promise<Record<string, string>>
  findClaude: FindClaude
}

/** Where Codex keeps its servers; an account's own home is not the user's configuration. */
const codexFile = () => join(codexHome(), 'config.toml')

function claudeConfig({ scope, cwd = '' }: Wanted): string {
  if (scope === 'project') return join(cwd, '.mcp.json')
  return claudeConfigJson()
}

/** Windows passes the arguments of a batch file through its command interpreter, which acts on these. */
const cmdSafe = (program: string, args: readonly string[]): boolean =>
  !platform.spawnPlan(program, args).verbatim || !args.some((arg) => /["&|<>^%!\r\n]/.test(arg))

const hasCodexServer = async (name: string): Promise<boolean> =>
  Object.hasOwn(codexServers((await readOptional(codexFile())) ?? ''), name)

/** Editors and shells fill these in, the agent programs don't: Claude Code knows only variables, and Codex not even those. */
const UNFILLED: Record<SkillAgent, RegExp> = {
  claude: /\$\{(?:\w+:(?!-)[^}]*|workspaceFolder|userHome)\}|\$\([^)]*\)|\$PWD\b/g,
  codex: /\$\{[^}]+\}|\$\([^)]*\)|\$PWD\b/g,
}

/** Instructions leave these to their readers, who see a key only masked here. */
const EXAMPLE = /<[\w -]+>|\byour[_-][\w-]+/gi

const listed = (found: Iterable<string> | null): string => [...new Set(found)].join(', ')

/** Claude Code has the same by another name: editors write `${env:NAME}`, and Gemini CLI a value `$NAME`. */
const withVariables = (server: ImportServer): ImportServer =>
  JSON.parse(
    JSON.stringify(server)
      .replace(/\$\{env:(\w+)\}/g, '$${$1}')
      .replace(/"(Bearer )?\$(?!PWD")([A-Z_][A-Z\d_]+)"/g, (_, bearer = '', name) => `"${bearer}\${${name}}"`),
  )

function claudeArgs(name: string, server: ImportServer, scope: string): string[] {
  const record = 'url' in server ? server : { type: 'stdio', ...server }
  return ['mcp', 'add-json', name, JSON.stringify(record), '--scope', scope]
}

/** Nothing when the command line of Codex can't say it. */
function codexArgs(name: string, server: ImportServer): string[] | undefined {
  if (!('url' in server)) {
    const env = Object.entries(server.env ?? {}).flatMap(([variable, value]) => ['--env', `${variable}=${value}`])
    return ['mcp', 'add', name, ...env, '--', server.command, ...server.args]
  }
  const { Authorization, ...others } = server.headers ?? {}
  const variable = /^Bearer \$\{(\w+)\}$/.exec(Authorization ?? '')?.[1]
  if (Object.keys(others).length > 0 || (Authorization !== undefined && !variable)) return undefined
  return ['mcp', 'add', name, '--url', server.url, ...(variable ? ['--bearer-token-env-var', variable] : [])]
}

export interface Wanted {
  name: string
  server: ImportServer
  /** Claude Code only. */
  scope: 'user' | 'project'
  cwd?: string
}

export function createApply({ route, findClaude }: ApplyDeps) {
  async function run(agent: SkillAgent, program: string, args: string[], cwd?: string) {
    const { CODEX_HOME: _account, ...network } = await route(agent)
    const env = { ...process.env, ...network, ...profileEnv(), NO_COLOR: '1' }
    return outputOf(program, args, { cwd, env, timeoutMs: TIMEOUT_MS }).then(
      ({ out, err, code }) => ({ code, text: `${out}\n${err}` }),
      (error: unknown) => ({ code: null, text: messageOf(error) }),
    )
  }

  /** Gives one agent program the server, by its own command line. */
  return async (target: SkillAgent, wanted: Wanted): Promise<ImportApplyResult> => {
    const { name, scope, cwd } = wanted
    const { hidden, standIns, filled } = withStandIns(withVariables(wanted.server))
    const claude = target === 'claude'
    const app = HARNESS_CAPS[target].label
    const failed = (message: string) => ({ target, ok: false, message })

    const program = await (claude ? findClaude() : locate('codex'))
    if (!program) return failed(`${app} не найден`)
    if (!claude && 'url' in hidden && hidden.type === 'sse') return failed(NO_SSE)
    const args = claude ? claudeArgs(name, hidden, scope) : codexArgs(name, hidden)
    if (!args) return failed(NO_HEADERS)
    if (!cmdSafe(program, args)) return failed(UNSAFE)
    const isThere = async () => (claude ? !!(await configuredServer(name, scope, cwd)) : hasCodexServer(name))
    // Codex writes over a server of the same name without a word.
    if (await isThere()) return failed(`Уже есть в ${app}`)
    const { code, text } = await run(target, program, args, claude && scope === 'project' ? cwd : undefined)
    // Both add a server first. Codex may then wait for the user to sign in to it: that can be done later too.
    if (code === 0 || (await isThere())) {
      const config = claude ? claudeConfig(wanted) : codexFile()
      try {
        await reviseForeignText(config, filled)
      } catch (error) {
        return failed(`Добавлен в ${app}, но без ключей (${messageOf(error)}). Впишите их сами: ${config}`)
      }
      const unfilled = listed(args.join(' ').match(UNFILLED[target]))
      const rest = unfilled && `. ${app} не подставит ${unfilled}: впишите значение сами в ${config}`
      const examples = listed(JSON.stringify(wanted.server).match(EXAMPLE))
      const own = examples && `. Вместо ${examples} впишите своё значение в ${config}`
      // His browser may still show the login, which ended with the command.
      const login = !claude && code !== 0 && 'url' in hidden ? `. Войти: codex mcp login ${name}` : ''
      return { target, ok: true, message: `Добавлен в ${app}${rest}${own}${login}` }
    }
    if (/already exists/i.test(text)) return failed(`Уже есть в ${app}`)
    const said = foldSpaces(redactText(text, standIns))
    return failed(`Ошибка: ${said.slice(-MOST_SHOWN)}`)
  }
}
