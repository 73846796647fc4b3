import { existsSync, realpathSync } from 'node:fs'
import { mkdir } from 'node:fs/promises'
import { basename, dirname, join, relative } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { activatedIn, gitFailure, knowsAuthor, type OwnStep, originOf } from '#main/base/git'
import { IN_COPY } from '#main/base/processes'
import type { PaneLinks } from '#main/programs/conversations'
import { claudeProjectKey, locateClaudeSession } from '#main/programs/sessions'
import type { Launch, SpawnOptions, Terminals } from '#main/programs/terminals'
import type { Trash } from '#main/project/files'
import { serialQueues } from '#shared/base'
import { isInside, pathKey } from '#shared/platform'
import { harnessOf } from '#shared/programs/harness'
import { trustCopyForClaude } from './claude-trust.ts'
import { ClosedCopies } from './closed-copies.ts'
import type { Contents } from './contents/contents.ts'
import { movedVariables } from './contents/moved-paths.ts'
import { createPaneCopy, hasBranch, type RepoInfo, repoInfo, whyOfSeveral, whyShared } from './creation.ts'
import { passAnswersToDirenv } from './direnv.ts'
import {
  copyInstructions,
  directInstructions,
  instructAnew,
  instructElsewhere,
  instructionsBesideCopies,
  instructResumed,
  PARTICIPANTS,
  type Participant,
} from './instructions.ts'
import type { KnownPanes } from './known-panes.ts'
import { aboutMemory, joinMemory } from './memory.ts'
import { beginningOf, copyLocation, type FormerCopy, goneCopy, inOwnCopy, type PaneCopy } from './pane-copy.ts'
import { bringRules } from './project-changes.ts'
import { HOW_TO_FOLLOW, isAttached, isOfOtherProject } from './reattachment.ts'
import type { Registry } from './registry.ts'
import { aboutServers } from './tool-servers.ts'

/** A closed pane's program ends within moments; one that hangs keeps its copy. */
const PROGRAM_ENDS_MS = 5000
const POLL_MS = 100

/** Where a program starts: in its copy, or elsewhere and with or without a part in the release queue. */
type Place = PaneCopy | 'direct' | undefined

export interface PaneCopiesDeps {
  registry: Registry
  contents: Contents
  panes: KnownPanes
  terminals: Pick<Terminals, 'has' | 'notePane'>
  conversations: { panes: Pick<PaneLinks, 'folderOf'> }
  trash: Trash
  /** The pane works in this folder from now on. */
  moved(paneId: string, cwd: string): void
  /** A copy was made or forgotten. */
  changed(): void
  removed(paneId: string): void
}

/** Conversations name the folder behind a link by which the user has opened the project. */
function realKey(folder: string): string {
  try {
    return pathKey(realpathSync.native(folder))
  } catch {
    return pathKey(folder)
  }
}

/** Decides which pane works in a copy. */
export class PaneCopies {
  /** A second start of a pane finds the copy that the first one made; one during a removal waits for its end. */
  private readonly turns = serialQueues()
  readonly closed: ClosedCopies

  constructor(private readonly deps: PaneCopiesDeps) {
    this.closed = new ClosedCopies({ ...deps, turns: this.turns, register: this.register.bind(this) })
  }

  /** Moves the launch into the pane's copy, which is made first when it has none, and tells the agent how to release. */
  async parallelRouteSpawn(launch: Launch): Promise<undefined> {
    const { options } = launch
    const { paneId, cwd: requested } = options
    const { registry, panes } = this.deps
    await registry.loaded()
    panes.noteStart(paneId)
    this.closed.noteStart(paneId)
    if (registry.withoutCopy.delete(paneId)) await this.register(paneId, registry.copies.get(paneId))
    const program = harnessOf(options)
    if (program) await this.takeOver(options)
    const participant = PARTICIPANTS.get(program ?? '')
    // OpenCode goes on with a conversation in no other folder.
    const gone = participant?.onlyGoesOn && !registry.copies.has(paneId) ? goneCopy(options.cwd) : undefined
    // A command of the user's own starts in the folder for which he wrote it.
    const takesPart = participant?.onlyGoesOn ? registry.copies.has(paneId) || !!gone : program === options.agent
    if (!participant || !takesPart) {
      await this.fillEmptied(options.cwd)
      // OpenCode hears of them without a copy as well.
      const notes = participant?.onlyGoesOn && (await aboutMemory(options.cwd))
      if (notes) await participant.instruct(launch, notes)
      return undefined
    }
    const lost = !existsSync(requested)
    // The copy in which a conversation began is gone, or another pane works there.
    if (!this.deps.registry.copies.has(paneId) && !inOwnCopy(requested, paneId)) options.cwd = originOf(requested)
    const former = registry.copies.get(paneId)
    const place = await this.turns.run(paneId, () => this.placeOf(options, participant, gone))
    if (gone && typeof place !== 'object') {
      // OpenCode would open the conversation and fail at each prompt. So a shell starts, which tells that the folder is gone.
      options.cwd = requested
      return undefined
    }
    const root = panes.workspace(options.workspaceId)?.root

    let news = ''
    if (typeof place === 'object') {
      await joinMemory([place])
      // Git makes no folder in which it tracks nothing.
      await mkdir(place.cwd, { recursive: true })
      await passAnswersToDirenv(place)
      options.cwd = place.cwd
      launch.extras.mainFolder = join(place.repo, relative(place.copy, place.cwd))
      const { env } = launch.extras
      const moved = movedVariables(process.env, place.repo, place.copy)
      Object.assign(moved, await activatedIn(place.copy, { ...process.env, ...moved }))
      Object.assign(env, { ...IN_COPY, ...moved, ...env })
    } else if (lost && inOwnCopy(requested, paneId)) {
      options.cwd = root ?? requested
    } else if (former && !registry.copies.has(paneId) && root && existsSync(root) && !(await isAttached(former.copy))) {
      // The project has no git any more: nothing that is done in the copy would ever reach it.
      options.cwd = root
      news =
        `Копия этого окна больше не связана с проектом, поэтому оно работает в ${root}. ` +
        `Невыпущенная работа, если она была, осталась в ${former.copy}.`
      this.deps.terminals.notePane(paneId, news)
    }
    await participant.passAnswer(launch)
    const moved = options.cwd !== requested
    if (moved) this.deps.moved(paneId, options.cwd)
    panes.startedIn.set(paneId, options.cwd)
    const rules = place ? await this.instructionsFor(place, program) : instructionsBesideCopies(options.cwd)
    // The instructions for a copy hold them.
    const notes = typeof place === 'object' ? '' : await aboutMemory(options.cwd)
    const told = [rules, notes, news].filter(Boolean).join('\n\n')
    if (told) await participant.instruct(launch, told)
    instructResumed(launch, told, moved)
  }

  /** For a program that can't be told anything at its start; empty for all others. */
  async untoldInstructions(paneId: string): Promise<string> {
    const { registry, panes } = this.deps
    await registry.loaded()
    const [copy, pane] = [registry.copies.get(paneId), panes.paneOf(paneId)]
    return copy && pane && !PARTICIPANTS.has(harnessOf(pane) ?? '') ? this.instructionsFor(copy) : ''
  }

  /** With Claude Code that the user has started in the pane's shell himself; he may have left the copy before. */
  async beganAnew(paneId: string, folder: string): Promise<void> {
    await this.deps.registry.loaded()
    const copy = this.deps.registry.copies.get(paneId)
    if (copy && isInside(copy.copy, folder)) instructAnew(paneId, await this.instructionsFor(copy, 'claude'))
  }

  /** With an earlier conversation that the user has chosen in the pane's Claude Code. */
  async wentOnWith(paneId: string, sessionId: string): Promise<void> {
    const { registry, panes } = this.deps
    await registry.loaded()
    const copy = registry.copies.get(paneId)
    if (!copy) return
    const { path = '' } = await locateClaudeSession(sessionId, { cwd: copy.cwd })
    const began = basename(dirname(path))
    const closed = [...registry.copies.values()].filter((each) => each !== copy && !panes.has(each.paneId))
    const former = closed.find(({ cwd }) => claudeProjectKey(cwd) === began)
    if (former) instructElsewhere(paneId, copy.cwd, former.copy, await this.instructionsFor(copy, 'claude'))
  }

  private async instructionsFor(place: PaneCopy | 'direct', program?: string): Promise<string> {
    if (place === 'direct') return directInstructions()
    const [leftOut, memory, isNamed, servers] = await Promise.all([
      this.deps.contents.leftOut(place),
      aboutMemory(place),
      knowsAuthor(place.copy),
      aboutServers(place, program),
    ])
    return [await copyInstructions(place, leftOut, !isNamed, memory), servers].filter(Boolean).join('\n')
  }

  /** What is done for the pane in its project's repository. */
  stepsFor(options: SpawnOptions): readonly OwnStep[] {
    const copies = [...this.deps.registry.copies.values()]
    const hasCopy = copies.some(({ paneId, copy }) => paneId === options.paneId || isInside(copy, options.cwd))
    return PARTICIPANTS.has(options.agent) && (hasCopy || this.workspaceFor(options)) ? ['copy', 'commit'] : []
  }

  /** A conversation that is opened again names the copy in which it began. When that pane is closed, this one goes on there. */
  private async takeOver({ paneId, workspaceId, cwd }: SpawnOptions): Promise<void> {
    const { registry, panes, terminals, removed } = this.deps
    const owner = [...registry.copies.values()].find(({ copy }) => isInside(copy, cwd))?.paneId
    if (!owner || registry.copies.has(paneId)) return
    await this.turns.run(owner, async () => {
      const copy = registry.copies.get(owner)
      if (!copy || panes.has(owner)) return
      for (let waited = 0; terminals.has(owner); waited += POLL_MS) {
        if (waited >= PROGRAM_ENDS_MS) return
        await pause(POLL_MS)
      }
      removed(owner)
      registry.copies.delete(owner)
      await this.register(paneId, { ...copy, paneId, workspaceId, title: undefined })
    })
  }

  /** The workspace whose project the pane is to have a copy of. */
  private workspaceFor({ paneId, workspaceId, cwd }: SpawnOptions, needsCopy = false) {
    const workspace = this.deps.panes.workspace(workspaceId)
    if (!workspace) return undefined
    // The saved folder of a pane whose copy was lost stands for the root that it was a copy of.
    const hadCopy = this.hadCopy(paneId, cwd)
    if (!hadCopy && realKey(cwd) !== realKey(workspace.root)) return undefined
    return workspace.parallel === false && !needsCopy && !(hadCopy && existsSync(cwd)) ? undefined : workspace
  }

  private hadCopy(paneId: string, cwd: string): boolean {
    return this.deps.registry.copies.has(paneId) || inOwnCopy(cwd, paneId)
  }

  /** `gone`: a removed copy that is to be made anew. */
  private async placeOf(options: SpawnOptions, { resumesInMain }: Participant, gone?: FormerCopy): Promise<Place> {
    const { paneId, cwd, freshSession, agentSessionId } = options
    const known = this.deps.registry.copies.get(paneId)
    // Once one copy of a project that was moved has followed it, git finds that project from all of them.
    if (known && existsSync(known.repo) && (await isAttached(known.copy))) {
      await this.fill(known)
      await bringRules(known)
      return known
    }

    const workspace = this.workspaceFor(options, !!gone)
    const hadCopy = this.hadCopy(paneId, cwd)
    const isOther = !!known && !!workspace && (await isOfOtherProject(known, workspace.root))
    const home = (isOther ? undefined : workspace?.root) ?? known?.repo ?? ''
    // The disk with both may be back at the next start.
    if (known && (isOther || !existsSync(home))) {
      const lost = `Папки проекта ${home} нет на месте: агент работает в своей копии, а выпустить работу некуда.`
      if (existsSync(known.copy)) this.deps.terminals.notePane(paneId, `${lost} ${HOW_TO_FOLLOW}`)
      return undefined
    }
    if (known) await this.register(paneId, undefined)
    if (!workspace) return undefined
    const info = await repoInfo(workspace.root)
    if (!info) return this.stay(paneId, await whyShared(workspace.root))
    if (resumesInMain && !hadCopy && !freshSession && agentSessionId) {
      await this.stay(paneId, 'Codex продолжает прежние разговоры в основной папке')
      return info.obstacle ? undefined : 'direct'
    }
    const { branch } = known ?? gone ?? copyLocation(info.repo, paneId)
    if (!(await hasBranch(info.repo, branch))) {
      if (info.obstacle) {
        await this.noteFailure(paneId, info.obstacle)
        return undefined
      }
      const several = await whyOfSeveral(workspace.root)
      if (several) return this.stay(paneId, several)
    }
    return this.create(info, options, known ?? gone)
  }

  private async create(info: RepoInfo, { paneId, workspaceId }: SpawnOptions, former?: FormerCopy): Promise<Place> {
    this.deps.terminals.notePane(paneId, 'Готовлю этому окну свою копию проекта, чтобы соседние окна не мешали…', 'dim')
    try {
      const copy = await createPaneCopy(info, paneId, workspaceId, former)
      if (beginningOf(copy)) this.deps.terminals.notePane(paneId, beginningOf(copy))
      await this.deps.contents.bring(copy)
      await trustCopyForClaude(copy.repo, copy.copy)
      await this.register(paneId, copy)
      return copy
    } catch (error) {
      await this.noteFailure(paneId, gitFailure(error))
      return 'direct'
    }
  }

  private async fill(copy: PaneCopy) {
    const [before, closedAt] = [copy.links.length, copy.closedAt]
    await this.deps.contents.bring(copy)
    delete copy.closedAt
    delete copy.isEmptied
    if (closedAt || copy.links.length !== before) await this.deps.registry.save()
  }

  /** Also a shell in which the user looks at what a closed pane has left needs the packages. */
  private async fillEmptied(folder: string): Promise<undefined> {
    const { copies } = this.deps.registry
    const left = [...copies.values()].find(({ copy, closedAt }) => closedAt && isInside(copy, folder))
    if (!left) return
    // They may just be on their way out.
    await this.turns.run(left.paneId, async () => {
      if (copies.get(left.paneId) === left && left.isEmptied) await this.fill(left)
    })
  }

  private async noteFailure(paneId: string, reason: string) {
    // What a hook printed must not steer the terminal.
    const plain = reason.replace(/\p{Cc}+/gu, ' ').slice(0, 300)
    this.deps.terminals.notePane(paneId, `Своя копия проекта не получилась (${plain}). Окно работает в основной папке.`)
    // The program clears the screen as it starts.
    await this.stay(paneId, plain, true)
  }

  /** The pane shares its folder with others, which its header tells. */
  private async stay(paneId: string, reason: string, failed = false): Promise<undefined> {
    this.deps.registry.withoutCopy.set(paneId, { reason, failed })
    await this.register(paneId, undefined)
  }

  private async register(paneId: string, copy: PaneCopy | undefined) {
    const { registry, changed } = this.deps
    if (copy) registry.copies.set(paneId, copy)
    else registry.copies.delete(paneId)
    await registry.save()
    changed()
  }
}
