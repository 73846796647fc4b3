import { mkdir, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { activatedIn, agentGitEnvironment, cargoEnvironment, commonDirOf } from '#main/base/git'
import {
  claudeHome,
  codexHome,
  codexSignedInAs,
  hasOtherCodexLogin,
  pathInProject,
  pathOutsideProjects,
  withoutUncheckedMode,
} from '#main/base/platform'
import { IN_TASK_COPY, ownEnvironment } from '#main/base/processes'
import { isTrusted } from '#main/base/trust'
import { claudeModelToKeep, claudeSettingsFor } from '#main/programs/sessions'
import { hiddenUntilItEnds, serversBeyond, switchesFor } from '#main/programs/skills'
import { objectOrEmpty } from '#shared/base'
import { PRIVATE_FILE, PRIVATE_FOLDER, platform, writeJsonAtomic } from '#shared/platform'
import type { ChatMeta } from '#shared/programs/chats'
import { isTaskWorktree } from '#shared/project/git'
import { aboutNotes } from '#shared/project/notes'
import type { ChatManagerDeps, NetPlan } from './deps.ts'
import type { ChatEngineConfig, Instructions } from './engine.ts'
import { isAwaited } from './meta.ts'
import { buildSystemPrompt, fitMemory, namesLeftOut } from './system-prompt.ts'
import { inRules, NOTHING_OWN, settingsForReading, setupOf, type UsersOwn, usersOwn } from './users-own.ts'

const DEFAULT_MEMORY_TOKENS = 4000
/** Of itself Claude Code ends a command after ten minutes, and what it may not move to the background is lost. */
const LONGEST_COMMAND_MS = 24 * 60 * 60_000

/** A plugin of the vendor's, with which versions without the style "Learning" do the same. */
const LESSONS_PLUGIN = 'learning-output-style@'

/** While it teaches, Claude Code leaves a part of the code to its user and waits for him: nobody is there to write it. */
async function withoutLessons(home: string, project: string | undefined) {
  const settings = await claudeSettingsFor(home, project)
  const style = settings.map(({ outputStyle }) => outputStyle).find(Boolean)
  const plugins = settings.flatMap(({ enabledPlugins }) => Object.keys(objectOrEmpty(enabledPlugins)))
  const teaching = plugins.filter((name) => name.startsWith(LESSONS_PLUGIN)).map((name) => [name, false])
  return {
    ...(style === 'Learning' && { outputStyle: 'default' }),
    ...(teaching.length > 0 && { enabledPlugins: Object.fromEntries(teaching) }),
  }
}

/** The part of an engine's configuration that does not come from the chat's record. */
type Surroundings = Omit<ChatEngineConfig, 'chatId' | 'cwd' | 'trusted' | 'onEvent'>

/** Such a file holds tokens and the addresses of proxies with their passwords. */
async function writeSecret(path: string, value: object): Promise<string> {
  await writeJsonAtomic(path, value, { backup: false, mode: PRIVATE_FILE })
  return path
}

async function prepareContext(
  meta: ChatMeta,
  dir: string,
  { notes, ofProject, mayNote }: { notes: string; ofProject: string; mayNote: boolean },
  deps: ChatManagerDeps,
) {
  const { kind, engine, readOnly, cwd, agentId, routineRunId } = meta
  const context = agentId ? await deps.agentContext?.(agentId) : undefined
  if (agentId && !context) throw new Error('агент удалён')
  const memoryTokens = context?.agent.memoryBudgetTokens || DEFAULT_MEMORY_TOKENS
  const memory = context && fitMemory(context.memory, memoryTokens)
  const systemPromptFile = join(dir, 'system-prompt.md')
  await mkdir(dir, { recursive: true, mode: PRIVATE_FOLDER })
  const notesLeftOut = context && memory && namesLeftOut(context.memory, memory)
  const keepsServices = Boolean(routineRunId && !platform.isWindows)
  const addDirs = context?.agent.places.filter(Boolean) ?? []
  const ofPlaces = await Promise.all(addDirs.map((place) => deps.notesOf?.(place)))
  const folders = [...new Set([ofProject, ...ofPlaces])].filter(Boolean).join(' и ')
  const projectNotes = folders && aboutNotes(folders, !mayNote || context?.agent.access === 'read')
  const about = { kind, engine, readOnly, isAwaited: isAwaited(meta), keepsServices, cwd, projectNotes, ...context }
  const prompt = [buildSystemPrompt({ ...about, memory, notesLeftOut }), notes].filter(Boolean).join('\n')
  await writeFile(systemPromptFile, prompt, { mode: PRIVATE_FILE })
  const trusted = await Promise.all(addDirs.map(isTrusted))
  const instructions: Instructions = {
    lasting: buildSystemPrompt({ ...about, memory: [], today: '' }),
    memory: context?.memory ?? [],
    memoryTokens,
  }
  const untrustedDirs = addDirs.filter((_, at) => !trusted[at])
  return { systemPromptFile, instructions, addDirs, untrustedDirs, access: context?.agent.access }
}

/** A read-only chat gets a file without servers, so that it has none of the user's own either. */
function writeMcpConfig(
  dir: string,
  { readOnly, mcpUrl, mcpServers }: Partial<Surroundings>,
  others: UsersOwn['servers'],
) {
  const ours = Object.entries({ ...(mcpUrl ? { yelto_team: { url: mcpUrl } } : {}), ...mcpServers })
  const servers = {
    ...others,
    ...Object.fromEntries(ours.map(([name, server]) => [name, { type: 'http', ...server }])),
  }
  if (!readOnly && Object.keys(servers).length === 0) return undefined
  return writeSecret(join(dir, 'team-mcp.json'), { mcpServers: servers })
}

/** A task works in a copy of the project: what the user has chosen for the project counts there too. */
export async function projectFolder({ cwd, gitBranch }: ChatMeta): Promise<string> {
  return isTaskWorktree(cwd, gitBranch) ? commonDirOf(cwd).then(dirname, () => cwd) : cwd
}

/**
 * Writes the files with which the chat's program starts. The caller releases the session when the program is gone.
 * `project`: the chat's `projectFolder`; `trusted`: whether the program takes its settings;
 * `news`: what else its agent has to know now.
 */
export async function prepareLaunch(
  meta: ChatMeta,
  { project, trusted, news = '' }: { project: string; trusted: boolean; news?: string },
  plan: NetPlan,
  deps: ChatManagerDeps,
) {
  const { cwd, readOnly, agentId, engine, nativeSessionId: sessionId, chosenFor = project } = meta
  const dir = deps.storage.dir(meta)
  const endsWithTurn = isAwaited(meta)
  const isClaude = engine === 'claude' && !readOnly
  // By this tool a review hands what it has found to a list of its host, and doesn't say it. Chats have no such list.
  const deny = isClaude ? ['ReportFindings'] : []
  // What works in the background would still be writing the result that is taken. And an agent that begins to plan by itself
  // waits for the approval of its plan, though the user may have given it all rights and gone home.
  if (endsWithTurn) deny.push('Monitor', 'EnterPlanMode')
  const isOfTask = isTaskWorktree(cwd, meta.gitBranch)
  // The result of a task is taken from its copy of the project. With this tool the agent would go on in another one.
  if (isOfTask) deny.push('EnterWorktree')
  // There a failed check has left its reports. Asked for each, the user would find the task waiting for him.
  const allow = isOfTask ? [`Read(/${inRules(dirname(cwd))}/check-*/**)`] : []
  // The copy of a task has no notes. An analysis and OpenCode would have to ask for each that they read outside of it.
  const mayRead = !isOfTask || (!readOnly && engine !== 'opencode')
  const notes = (mayRead && (await deps.notesOf?.(chosenFor))) || ''
  if (isOfTask && notes) allow.push(`Read(/${inRules(notes)}/**)`)
  const own = isClaude && !trusted ? await usersOwn(cwd) : NOTHING_OWN
  const servers = isClaude && trusted && project !== cwd ? await serversBeyond(cwd, chosenFor) : own.servers
  const told = {
    notes: [own.notes, news].filter(Boolean).join('\n'),
    ofProject: notes,
    mayNote: !readOnly && !isOfTask,
  }
  const context = await prepareContext(meta, dir, told, deps)
  const { systemPromptFile, instructions, addDirs, untrustedDirs, access } = context
  // A teammate who may only read would hand over its answer as a plan, which nobody is there to approve. Others are in this
  // mode because the user wants a plan.
  if (access === 'read' && endsWithTurn && meta.permissionMode === 'plan') deny.push('ExitPlanMode')
  const session = agentId && !readOnly ? await deps.agentSession?.(agentId, meta.id) : undefined
  try {
    const keepsModel = engine === 'claude' && !meta.model && meta.hadModel !== 'user'
    const model = keepsModel && sessionId && (await claudeModelToKeep(plan.env, { sessionId, cwd }))
    const env: NetPlan['env'] = {
      ...(endsWithTurn && { BASH_MAX_TIMEOUT_MS: `${LONGEST_COMMAND_MS}` }),
      ...ownEnvironment(),
      ...(!trusted && { PATH: await pathOutsideProjects() }),
      ...plan.env,
      ...(model && { ANTHROPIC_MODEL: model }),
      ...(await agentGitEnvironment(cwd)),
      ...(isOfTask && { ...IN_TASK_COPY, ...(await cargoEnvironment(cwd)) }),
      CLAUDE_CODE_FORCE_SESSION_PERSISTENCE: '1',
      // Of each file that a message names by "@path" it would read the text, wherever it lies, asking nobody. A message may
      // quote a stranger: an issue, a web page, a log. The files that the user picks are attached.
      CLAUDE_CODE_DISABLE_FILE_MENTIONS: '1',
      // A teammate's memory is that of its home, which the user sees and every program reads.
      ...(agentId && { CLAUDE_CODE_DISABLE_AUTO_MEMORY: '1' }),
      ...(endsWithTurn && { CLAUDE_CODE_DISABLE_BACKGROUND_TASKS: '1', CLAUDE_CODE_DISABLE_CRON: '1' }),
    }
    // A read-only chat is often a quick question, and runs no builds or tests.
    const pathOfCommands = trusted && !readOnly ? await pathInProject(cwd) : undefined
    const { PATH: commandPath = pathOfCommands, ...activated } =
      isOfTask && trusted ? await activatedIn(cwd, { ...env, ...(pathOfCommands && { PATH: pathOfCommands }) }) : {}
    Object.assign(env, activated)
    const reach = readOnly
      ? { readOnly, addDirs: [] }
      : { addDirs, untrustedDirs, mcpUrl: session?.url, mcpServers: plan.mcpServers }
    const mainFolder = project === cwd ? undefined : project
    const place = { cwd, mainFolder, workspaceId: meta.workspaceId }
    const codexStore = env.CODEX_HOME || codexHome()
    const hiddenSkills = () => hiddenUntilItEnds[engine]?.(place, codexStore)
    const hidden = hiddenSkills()
    const signedInAs = engine === 'codex' ? codexSignedInAs(codexStore) : undefined
    const skills = switchesFor(place, codexStore)
    const home = env.CLAUDE_CONFIG_DIR || claudeHome()
    const setup = async () => (readOnly ? undefined : setupOf[engine]?.(cwd, engine === 'codex' ? codexStore : home))
    const hadSetup = await setup()
    const signIn = readOnly && engine === 'claude' ? await settingsForReading(home, trusted ? cwd : undefined) : {}
    const added = Object.entries({
      skillOverrides: skills.claude,
      env: {
        ...objectOrEmpty(signIn.env),
        ...plan.settingsEnv,
        // Emptied there for the account, it would win over the one above.
        ...(model && plan.settingsEnv?.ANTHROPIC_MODEL === '' && { ANTHROPIC_MODEL: model }),
      },
      permissions: {
        ...(!readOnly && untrustedDirs.length > 0 && { additionalDirectories: untrustedDirs }),
        ...(!readOnly && allow.length > 0 && { allow }),
        ...(!readOnly && deny.length > 0 && { deny }),
      },
    }).filter(([, part]) => Object.keys(part).length > 0)
    const { apiKeyHelper } = plan
    const settings = {
      ...own.settings,
      // A teammate is itself, whichever agent the user works with in Claude Code: that one may have other tools.
      ...(isClaude && agentId && { agent: '' }),
      ...(isClaude && endsWithTurn && (await withoutLessons(home, trusted ? cwd : undefined))),
      ...signIn,
      ...withoutUncheckedMode(plan.settingsEnv),
      ...(apiKeyHelper !== undefined && { apiKeyHelper }),
      ...Object.fromEntries(added),
    }
    const surroundings: Surroundings = {
      ...reach,
      env,
      commandPath,
      systemPromptFile,
      instructions,
      mcpConfigFile: await writeMcpConfig(dir, reach, servers),
      settingsFile:
        Object.keys(settings).length > 0 ? await writeSecret(join(dir, 'settings.json'), settings) : undefined,
      providerConfig: {
        ...plan.providerConfig,
        ...(skills.codex.length > 0 && { skills: { config: skills.codex } }),
        ...(endsWithTurn && { 'features.goals': false }),
      },
      claudeHome: home,
    }
    return {
      surroundings,
      session,
      hasOtherLogin: () => hasOtherCodexLogin(signedInAs, codexStore),
      hasOtherSkills: () => hiddenSkills() !== hidden,
      hasOtherSetup: async () => (await setup()) !== hadSetup,
    }
  } catch (error) {
    session?.release()
    throw error
  }
}
