import { stat } from 'node:fs/promises'
import { type Clock, pause } from '#main/base/timing'
import type { PaneLinks } from '#main/programs/conversations'
import { codexHome, readTailText, recentCodexRollout } from '#main/programs/sessions'
import type { SpawnOptions, Terminals } from '#main/programs/terminals'
import type { Shell } from '#main/window/shell'
import { objectOrEmpty, parsedOrNothing, textOrEmpty } from '#shared/base'
import type { AgentOpts } from '#shared/window/state'
import { paneHarness } from '../pane-harness.ts'
import { opencodeNames } from '../screens/opencode.ts'
import type { Rows } from '../screens/rows.ts'
import { TitleDelivery } from '../titles/title-delivery.ts'
import { CLAUDE_CHOSEN, claudeChoices, claudeFolders, claudeMode } from './claude.ts'
import { CODEX_CHOSEN, codexChoices } from './codex.ts'

const TAIL_BYTES = 256 * 1024
const ALL_RIGHTS = 'bypassPermissions'
/** The program may show a choice before its session's file has it. */
const READ_DELAYS_MS = [300, 3000]

const writtenAt = (line: string): number => Date.parse(textOrEmpty(objectOrEmpty(parsedOrNothing(line)).timestamp))

/** When the last line was written. Those that come next may be older than this look at them. */
const endOf = (lines: readonly string[]): number => writtenAt(lines.findLast((line) => writtenAt(line) > 0) ?? '')

export interface ProgramChoicesDeps {
  clock: Clock
  terminals: Pick<Terminals, 'on' | 'output'> & { mirror: Pick<Terminals['mirror'], 'on'> }
  links: Pick<PaneLinks, 'paneSession'>
  transcriptOf(paneId: string): string | undefined
  inPage: Shell['inPage']
}

interface Program {
  /** Choices made before belong to an earlier program, or are known. */
  since: number
  /** nothing until it was first seen: the rights that it starts with are no choice of this run */
  mode?: string
  /** Only a program that began with full rights can be given them again. */
  mayHaveAll?: boolean
  /** the rows that told of choices at the last look */
  told: string
}

type Option = 'model' | 'effort' | 'permissionMode'

/**
 * Model, effort and rights are also chosen in the agent programs themselves. The pane takes these over, so that its next
 * program starts with what was chosen last, wherever that was.
 */
export function createProgramChoices(deps: ProgramChoicesDeps) {
  const { clock, terminals, links, inPage } = deps
  const programs = new Map<string, Program>()
  /** Of each Claude Code that may have full rights the mode, also while it sleeps. */
  const modes = new Map<string, string>()
  /** By pane, also while it sleeps: in which folders its Claude Code may work besides its own, until its session ends. */
  const folders = new Map<string, Set<string>>()

  const deliveryOf = (option: Option) =>
    new TitleDelivery((paneId, value) =>
      inPage('setPaneOpts', { paneId, [option]: value, restart: false, inUse: true }),
    )
  const deliveries = {
    model: deliveryOf('model'),
    effort: deliveryOf('effort'),
    permissionMode: deliveryOf('permissionMode'),
  }

  function take(paneId: string, chosen: AgentOpts) {
    const launch = terminals.output.launchOf(paneId)
    if (launch) terminals.output.noteLaunch(paneId, { ...launch, ...chosen })
    for (const option of Object.keys(deliveries) as Option[]) {
      const value = chosen[option]
      if (value !== undefined) deliveries[option].push(paneId, value)
    }
  }

  async function sessionFile(paneId: string): Promise<string | undefined> {
    if (paneHarness(paneId) === 'claude') return deps.transcriptOf(paneId)
    const link = links.paneSession(paneId)
    return link?.sessionId ? recentCodexRollout(codexHome(link.storeEnv), link.sessionId) : undefined
  }

  function noteFolders(paneId: string, changes: ReturnType<typeof claudeFolders>) {
    const present = folders.get(paneId) ?? new Set()
    for (const { folder, isAdded } of changes) {
      if (isAdded) present.add(folder)
      else present.delete(folder)
    }
    folders.set(paneId, present)
  }

  async function readChoices(paneId: string, program: Program) {
    for (const delay of READ_DELAYS_MS) {
      await pause(clock, delay)
      const file = await sessionFile(paneId)
      if (!file) continue
      const { text } = await readTailText(file, (await stat(file)).size, TAIL_BYTES)
      // Meanwhile the pane may have gone over to another conversation, which has none of these.
      if (programs.get(paneId) !== program) return
      const isClaude = paneHarness(paneId) === 'claude'
      const lines = text.split('\n')
      if (isClaude) noteFolders(paneId, claudeFolders(lines, program.since))
      const chosen = (isClaude ? claudeChoices : codexChoices)(lines, program.since)
      if (Object.keys(chosen).length === 0) continue
      program.since = endOf(lines) + 1
      // Codex has the same rights in both.
      const isPlan = terminals.output.launchOf(paneId)?.permissionMode === 'plan'
      if (isPlan && chosen.permissionMode === 'default') delete chosen.permissionMode
      take(paneId, chosen)
    }
  }

  /** For programs that show their mode at all times, and write it down later or never. */
  function noteMode(paneId: string, program: Program, mode: string | undefined, beganWithAll = mode === ALL_RIGHTS) {
    if (mode === undefined || mode === program.mode) return
    const before = program.mode
    program.mayHaveAll ??= beganWithAll
    // What a shell prints after the program's end could look like this.
    if (mode === ALL_RIGHTS && before !== undefined && !program.mayHaveAll) return
    program.mode = mode
    if (before !== undefined) take(paneId, { permissionMode: mode })
  }

  function noteOpencodeMode(paneId: string, program: Program, rows: Rows) {
    const names = opencodeNames(rows)
    // 2.x may also have full rights by its own settings, which it keeps itself.
    const beganWithAll = terminals.output.launchOf(paneId)?.permissionMode === ALL_RIGHTS
    noteMode(paneId, program, names && (names.auto ? ALL_RIGHTS : ''), beganWithAll)
  }

  terminals.mirror.on('screen', (paneId, rows, live) => {
    const program = programs.get(paneId)
    const harness = paneHarness(paneId)
    if (!live || !program) return
    if (harness === 'opencode') return noteOpencodeMode(paneId, program, rows)
    if (harness !== 'claude' && harness !== 'codex') return
    if (harness === 'claude') noteMode(paneId, program, claudeMode(rows))
    if (harness === 'claude' && program.mayHaveAll && program.mode) modes.set(paneId, program.mode)
    const sign = harness === 'claude' ? CLAUDE_CHOSEN : CODEX_CHOSEN
    const told = rows.filter((row) => sign.test(row)).join('\n')
    if (told === program.told) return
    program.told = told
    if (told)
      readChoices(paneId, program).catch((error) => console.warn('[harness] выбор в программе не прочитан:', error))
  })

  const follow = (paneId: string) =>
    programs.set(paneId, { since: clock.now(), told: '', mayHaveAll: modes.has(paneId) || undefined })
  terminals.on('spawned', ({ options }) => follow(options.paneId))
  terminals.on('adopted', follow)
  terminals.on('exited', ({ paneId }) => {
    programs.delete(paneId)
    folders.delete(paneId)
  })
  terminals.on('suspended', (paneId) => programs.delete(paneId))
  terminals.on('conversationChanged', (paneId) => folders.delete(paneId))
  terminals.on('removed', (paneId) => {
    modes.delete(paneId)
    folders.delete(paneId)
  })

  return {
    /** To the user it is the same session when his pane has only slept: he isn't asked for the same folders again. */
    foldersOf: (paneId: string): string[] => [...(folders.get(paneId) ?? [])],
    /** Claude Code has come up in the pane, or gone over to another conversation there, to which he has given no folders. */
    sessionBegan(paneId: string, sessionId: string) {
      const program = programs.get(paneId)
      if (!program || links.paneSession(paneId)?.sessionId === sessionId) return
      folders.delete(paneId)
      program.since = clock.now()
    },
    /** The pane's last Claude Code has left full rights, say for a plan, and the user has chosen no others in the pane since. */
    mayHaveAllAgain({ paneId, permissionMode }: Pick<SpawnOptions, 'paneId' | 'permissionMode'>): boolean {
      if (modes.get(paneId) !== permissionMode) modes.delete(paneId)
      return modes.has(paneId) && permissionMode !== ALL_RIGHTS
    },
  }
}
