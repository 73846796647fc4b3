import { isAbsolute } from 'node:path'
import { ownPermissions } from '#main/base/platform'
import { isRecord, objectOrEmpty, words } from '#shared/base'
import type { ChatEngineConfig } from '../../engine.ts'
import type { Fields } from '../fields.ts'
import { mcpServersOf } from './shared.ts'

// What Codex may do in a chat, in the words of its configuration.

/** `code_mode_host` is not among them: newer models run every command through it, and could not even read. */
const CODEX_READ_ONLY_FEATURES = words(`
  plugins apps hooks multi_agent multi_agent_v2 computer_use browser_use browser_use_external in_app_browser code_mode
  skill_mcp_dependency_install request_permissions_tool goals
`)
const TOOL_FEATURES = words(`
  code_mode_host shell_tool unified_exec view_image image_generation sleep_tool skill_search memories
  in_app_chat tool_suggest network_tool agent_message_board
`)

const switchedOff = (features: string[]) => Object.fromEntries(features.map((name) => [`features.${name}`, false]))

const TOOL_FREE = {
  web_search: 'disabled',
  project_doc_max_bytes: 0,
  skills: { include_instructions: false },
  'tools.update_plan.enabled': false,
  ...switchedOff(TOOL_FEATURES),
}

/**
 * With this tool Codex asks beside its work, and soon goes on with an answer of its own. In a chat, its user may be elsewhere.
 * Without it, Codex ends its turn with the question, as its instructions ask for.
 */
const ASKS_BESIDE_WORK = 'tools.experimental_request_user_input.enabled'

/** A thread that is told a sandbox goes without the user's own profile, and one from before is told its name. */
const ownProfile = ({ env, readOnly, trusted, cwd }: ChatEngineConfig): Fields | undefined =>
  ownPermissions({ home: env.CODEX_HOME || undefined, project: trusted ? cwd : undefined, readOnly })

/**
 * A thread takes `sandbox`, each turn `sandboxPolicy`. `gitFolders`: what a commit in `cwd` writes to outside of it.
 * What the user's own profile forbids holds in every turn of a thread that is told of it, and so has no `sandbox`.
 */
export function codexPermissions(
  { permissionMode: mode, cwd, addDirs = [] }: ChatEngineConfig,
  gitFolders: readonly string[] = [],
) {
  if (mode === 'bypassPermissions') {
    return { approvalPolicy: 'never', sandbox: 'danger-full-access', sandboxPolicy: { type: 'dangerFullAccess' } }
  }
  if (mode === 'plan') return { approvalPolicy: 'never', sandbox: 'read-only', sandboxPolicy: { type: 'readOnly' } }
  return {
    approvalPolicy: mode === 'acceptEdits' ? 'on-request' : 'untrusted',
    sandbox: 'workspace-write',
    sandboxPolicy: { type: 'workspaceWrite', writableRoots: [cwd, ...addDirs, ...gitFolders], networkAccess: false },
  }
}

export const threadSandbox = (config: ChatEngineConfig): string | undefined =>
  ownProfile(config) ? undefined : codexPermissions(config).sandbox

export const appServerArgs = ({ readOnly, trusted, modelCatalogFile }: ChatEngineConfig): string[] => [
  // The user's own program would start in the project's folder after each turn. Threads have no such setting.
  ...(readOnly || !trusted ? ['-c', 'notify=[]'] : []),
  ...(readOnly ? CODEX_READ_ONLY_FEATURES.flatMap((name) => ['-c', `features.${name}=false`]) : []),
  ...(modelCatalogFile ? ['-c', `model_catalog_json=${JSON.stringify(modelCatalogFile)}`] : []),
  'app-server',
]

function configuredServers(effective: unknown): Fields {
  if (!isRecord(effective)) throw new Error('Codex не подтвердил свою конфигурацию')
  const servers = effective.mcp_servers ?? {}
  if (!isRecord(servers)) throw new Error('Не удалось проверить конфигурацию MCP')
  return servers
}

/**
 * The user's own programs would obey the project in whose folder Codex starts them: `npx` takes a package from its
 * `node_modules`. So his servers start elsewhere. His hooks, and the servers of plugins, can't.
 */
function ownProgramsElsewhere(effective: unknown, cwd: string): { servers: Fields; others: Fields } {
  const started = Object.entries(configuredServers(effective)).filter(([, server]) => {
    const { command, cwd: own } = objectOrEmpty(server)
    return command !== undefined && !(typeof own === 'string' && isAbsolute(own))
  })
  return {
    servers: Object.fromEntries(started.map(([name]) => [name, { cwd }])),
    others: switchedOff(['hooks', 'plugins']),
  }
}

/** The sandbox does not hold for servers of tools, so each that the user has configured is switched off. */
function codexReadOnlyConfig({ providerConfig = {} }: ChatEngineConfig, effective: unknown): Fields {
  if (!isRecord(effective)) throw new Error('Codex не подтвердил конфигурацию read-only')
  const servers = configuredServers(effective)
  const { model, model_provider, model_providers, skills } = providerConfig
  const mcp_servers = Object.fromEntries(Object.keys(servers).map((name) => [name, { enabled: false }]))
  return { model, model_provider, model_providers, skills, mcp_servers, ...switchedOff(CODEX_READ_ONLY_FEATURES) }
}

/**
 * What a thread gets on top of the user's configuration. `effective` is that one, and needed for a read-only chat and in a
 * project that is not trusted; `elsewhere` is a folder outside of it.
 */
export function threadConfig(config: ChatEngineConfig, effective: unknown, elsewhere: string): Fields {
  const { readOnly, trusted, toolFree, providerConfig } = config
  const own = readOnly || trusted ? { servers: {}, others: {} } : ownProgramsElsewhere(effective, elsewhere)
  return {
    ...(readOnly
      ? codexReadOnlyConfig(config, effective)
      : { ...providerConfig, mcp_servers: { ...own.servers, ...mcpServersOf(config) }, ...own.others }),
    ...ownProfile(config),
    [ASKS_BESIDE_WORK]: false,
    ...(toolFree && TOOL_FREE),
  }
}
