import { mkdirSync, statSync } from 'node:fs'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'
import type { PtySpawnSpec } from '#daemon/terminals'
import { namesProxy } from '#main/base/http'
import {
  activeProfileId,
  claudeHome,
  codexHome,
  instancePath,
  profileEnv,
  promptPictureFolders,
  stripNestedSessionMarkers,
} from '#main/base/platform'
import { withDirectLoopback } from '#main/base/processes'
import { claudeSkillOverrides, codexSkillsOverride } from '#main/programs/skills'
import type { BuildSpawnSpec, SpawnExtras, SpawnOptions } from '#main/programs/terminals'
import { messageOf } from '#shared/base'
import { platform as systemPlatform, withoutMultiplexer } from '#shared/platform'
import { harnessOf, OPENCODE_SESSION_RE } from '#shared/programs/harness'
import type { AppSettings } from '#shared/programs/settings'
import { codexHooksFor } from './codex-hooks.ts'
import { codexNotifyOverride } from './codex-notify.ts'
import { DirectLauncher } from './direct-launch.ts'
import { ostrelLaunch } from './guarded-launch.ts'
import { type AgentLaunchSpec, launchCommand, makesSessions } from './launch-command.ts'
import { isUsual, shellKind } from './launch-parts.ts'
import type { LaunchServices } from './launch-services.ts'
import { typeable } from './long-command.ts'
import { asCommand, parseOpencodeCommand } from './opencode-command.ts'
import { opencodePaneEnv } from './opencode-env.ts'
import { writePaneClaudeSettings, writePaneServers } from './pane-claude-settings.ts'
import { byOurPath, pinned, TERM } from './pinned-env.ts'
import { preparePtyLaunch } from './shell-launch.ts'

type Env = Record<string, string>

const DEFAULT_SIZE = { cols: 80, rows: 24 }
/** The repair failed because Codex itself uses the file; the session is sound and can be resumed. */
const REPAIR_CONFLICT = /locked|busy|changed during/i

const missingFolderNote = (wanted: string, used: string): string =>
  `\x1b[33m⚠ Папка «${wanted}» не найдена на этом компьютере.\r\n` +
  `  Терминал открыт в ${used}. Если проект на внешнем диске, подключите его и перезапустите панель.\r\n` +
  '  Если проект переехал, закройте её и откройте его новым воркспейсом.\x1b[0m\r\n'

const codexStore = ({ env }: SpawnExtras): string => env.CODEX_HOME || codexHome()

function isFolder(path: string): boolean {
  try {
    return statSync(path).isDirectory()
  } catch {
    return false
  }
}

/** What the pane inherits: never a second spelling of a variable that the network guard sets, nor a parent agent. */
function inheritedEnv(secrets: Env, guard: Env): Env {
  const guarded = new Set(Object.keys(guard).map((name) => name.toUpperCase()))
  const env = Object.fromEntries(
    Object.entries({ ...process.env, ...secrets }).filter(
      (entry): entry is [string, string] =>
        entry[1] !== undefined && (Object.hasOwn(guard, entry[0]) || !guarded.has(entry[0].toUpperCase())),
    ),
  )
  stripNestedSessionMarkers(env)
  return env
}

/** Makes the builder of pane processes. It starts nothing, but writes the files that the agent programs read. */
export function createBuildSpawnSpec(services: LaunchServices, platform = systemPlatform): BuildSpawnSpec {
  const direct = new DirectLauncher(platform)

  function sessionExists(
    { agent, agentSessionId: id, freshSession }: SpawnOptions,
    extras: SpawnExtras,
    { cwd, env, makesSessions }: { cwd: string; env: Env; makesSessions: boolean },
  ) {
    if (!id) return false
    if (agent === 'custom')
      return OPENCODE_SESSION_RE.test(id) && (makesSessions ? !freshSession : services.opencodeSessionExists(id, env))
    if (agent === 'claude') {
      const home = extras.env.CLAUDE_CONFIG_DIR || claudeHome()
      return extras.sessionExists ?? services.claudeSessionExists(cwd, id, home)
    }
    const rollout = agent === 'codex' ? services.findCodexRollout(id, codexStore(extras)) : undefined
    if (!rollout) return false
    try {
      services.repairCodexSessionProvider(rollout, codexStore(extras))
      return true
    } catch (error) {
      return REPAIR_CONFLICT.test(messageOf(error))
    }
  }

  /** In this order: a later override of the same key wins in Codex. */
  function codexOverrides(settings: AppSettings, extras: SpawnExtras, skills: string | undefined) {
    const overrides = [skills ?? '', ...extras.configOverrides].filter((text) => text.trim())
    const notify = codexNotifyOverride(codexStore(extras), overrides)
    const hooks = codexHooksFor({ turns: settings.codexHooks, resumeNoteFile: extras.resumeNoteFile })
    return [...overrides, ...(notify ? [notify] : []), ...hooks]
  }

  return (options, configured, extras): PtySpawnSpec => {
    const { paneId, agent, agentSessionId, customCommand = '' } = options
    const isClaude = agent === 'claude'
    const isCodex = agent === 'codex'
    const settings = isClaude && extras.claudeCommand ? { ...configured, claudeCmd: extras.claudeCommand } : configured

    const shell = platform.defaultShell(settings.shell)
    const found = isFolder(options.cwd)
    const cwd = found ? options.cwd : homedir()

    const harness = harnessOf(options)
    const trustedHarness = options.engineId === 'opencode'
    const inherited = inheritedEnv(isClaude || isCodex ? services.storedSecretEnv() : {}, extras.env)
    // The program's own settings may name a proxy, too. Where the typed line sees to that (`pinned`), this would only hide what
    // the startup files say.
    const needsWay = namesProxy(inherited) || platform.isWindows || !isUsual(shell.file)
    const baseEnv = agent !== 'shell' && needsWay ? withDirectLoopback(inherited) : inherited
    const ownPath = extras.untrusted?.path ?? baseEnv.PATH ?? ''
    // No shell comes between them, which would set it anew.
    if (extras.untrusted && platform.directAgentLaunch) baseEnv.PATH = ownPath
    if (isClaude) baseEnv.CLAUDE_CODE_FORCE_SESSION_PERSISTENCE = '1'

    if (isClaude && found) makeSkillsFolder(cwd)

    const chosen = harness === 'opencode' ? services.opencodeChoiceOf(paneId) : undefined
    let opencodeEnv: Env = {}
    let harnessMajor: number | undefined
    if (harness === 'opencode') {
      const program = parseOpencodeCommand(customCommand, { trusted: trustedHarness })?.bin
      const env = { ...baseEnv, ...extras.env }
      harnessMajor = program ? services.opencodeMajorSync(asCommand(program), env) : undefined
      opencodeEnv = opencodePaneEnv({
        legacy: harnessMajor !== undefined && harnessMajor < 2,
        sessionId: agentSessionId && OPENCODE_SESSION_RE.test(agentSessionId) ? agentSessionId : undefined,
        browserUrl: extras.browserUrl,
        model: options.model,
        instructions: extras.promptFiles?.plain,
        chosen,
        elsewhere: extras.untrusted?.elsewhere,
        baseEnv: env,
      })
    }

    const reach = { paneId, workspaceId: options.workspaceId, cwd, mainFolder: extras.mainFolder }
    const launch: AgentLaunchSpec = {
      agent,
      custom: customCommand,
      resume: options.resume ?? false,
      sessionId: agentSessionId,
      sessionExists: sessionExists(options, extras, {
        cwd,
        env: { ...baseEnv, ...extras.env, ...opencodeEnv },
        makesSessions: makesSessions(harnessMajor),
      }),
      model: extras.model || options.model,
      effort: options.effort,
      permissionMode: options.permissionMode,
      promptFiles: extras.promptFiles,
      claudeResumeOptions: extras.claudeResumeOptions,
      unknownOptions: extras.unknownOptions,
      mcpConfig: isClaude ? writePaneServers(paneId, extras.mcpServers) : undefined,
      settingsFile: isClaude
        ? writePaneClaudeSettings(paneId, {
            skillOverrides: claudeSkillOverrides(reach),
            env: extras.settingsEnv,
            apiKeyHelper: extras.apiKeyHelper,
            resumeNoteFile: extras.resumeNoteFile,
            addedFolders: extras.addedFolders,
          })
        : undefined,
      codexHome: codexStore(extras),
      codexProfile: extras.codexProfile,
      cwd: extras.untrusted ? undefined : cwd,
      configOverrides: isCodex ? codexOverrides(settings, extras, codexSkillsOverride(reach, codexStore(extras))) : [],
      harness,
      trustedHarness,
      harnessMajor,
      chosen,
      shell: shellKind(shell.file),
    }

    const command = found ? launchCommand(settings, launch) : undefined
    const started = found ? direct.launch(settings, launch, baseEnv) : undefined
    const prepared = started
      ? { args: started.args, launchCmd: null }
      : preparePtyLaunch(shell, command, (name) => platform.findExecutable(name, baseEnv))
    // The pseudo-terminal of Windows would not find "pwsh", only "pwsh.exe": that one also where it is from the Microsoft
    // Store, and Node takes it for missing.
    const shellPath =
      (platform.isWindows && platform.findExecutable(shell.file, baseEnv)) || platform.exeName(shell.file)
    const { file, args } = ostrelLaunch(started?.file ?? shellPath, prepared.args, extras.env)
    const typed = platform.isWindows ? undefined : prepared.launchCmd
    // Codex asks our tools by itself, and must find them whatever proxy the startup files name.
    const { YELTO_BROWSER_TOKEN = '' } = extras.env
    const access: Record<string, string> = isCodex && YELTO_BROWSER_TOKEN ? { YELTO_BROWSER_TOKEN } : {}
    // Start files may end in another shell, such as elvish, which would refuse the prefix that removes these variables.
    const marks = platform.shellsAnswer() ? withoutMultiplexer(process.env) : {}
    const pin = typed ? pinned({ ...extras.pinnedEnv, ...opencodeEnv, ...access }, shell.file, marks) : undefined
    const isAgent = harness !== undefined && harness !== 'generic'
    const onlyOurs =
      extras.untrusted !== undefined && (platform.shellsSearchWorkingFolder() || ownPath !== (baseEnv.PATH ?? ''))
    const path =
      typed && isAgent && (onlyOurs || !platform.shellsFind(harness))
        ? byOurPath(ownPath, shell.file, onlyOurs)
        : undefined

    return {
      paneId,
      profile: activeProfileId(),
      file,
      args: args as string[], // the pseudo-terminal of Windows takes one finished text as well
      agentCommand: command ?? null,
      cols: options.cols || DEFAULT_SIZE.cols,
      rows: options.rows || DEFAULT_SIZE.rows,
      cwd,
      env: {
        // PowerShell 7.6 ends with an error when its update banner does not fit into a narrow pane
        POWERSHELL_UPDATECHECK: 'Off',
        // with only 256 colours OpenCode takes "bright white" for white, which is the colour of the text in a light theme;
        // for Codex the terminal's table of them is made to fit the theme
        ...(!isCodex && { COLORTERM: 'truecolor' }),
        // a left arrow would move the conversation into a server for all panes, which ends with the first one that needed it
        CLAUDE_CODE_DISABLE_AGENT_VIEW: '1',
        // the agent and what it starts must not run programs of the project folder by their bare names
        ...(command && { NoDefaultCurrentDirectoryInExePath: '1' }),
        ...baseEnv,
        ...started?.env,
        ...profileEnv(),
        ...extras.env,
        ...opencodeEnv,
        ...pin?.env,
        ...path?.env,
        // always set, so that no pane inherits the access of another
        YELTO_BROWSER_TOKEN,
        TERM,
        YELTO_PANE_ID: paneId,
        YELTO_WORKSPACE_ID: options.workspaceId ?? '',
        YELTO_PROFILE: activeProfileId(),
        YELTO_CONTROL_FILE: instancePath('control.json'),
        YELTO_PICTURES: promptPictureFolders().join(delimiter),
        YELTO_TITLE_CMD: join(homedir(), '.yeltocode', 'yelto-title.mjs'),
      },
      tryConptyDll: platform.isWindows,
      launchCmd: typed ? typeable([pin?.prefix, path?.prefix, typed].join(''), paneId, shell.file) : prepared.launchCmd,
      missingDirNote: found ? null : missingFolderNote(options.cwd, cwd),
    }
  }
}

/** Claude Code watches the folder for new skills only when it was there at the start. */
function makeSkillsFolder(cwd: string): void {
  try {
    mkdirSync(join(cwd, '.claude', 'skills'), { recursive: true })
  } catch {
    // a folder that can't be written has no skills to watch for
  }
}
