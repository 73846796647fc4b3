import { realpath } from 'node:fs/promises'
import { originOf, worktreesDirOf } from '#main/base/git'
import { claudeHome } from '#main/base/platform'
import { takeSessionAlong } from '#main/programs/chats'
import type { Conversations } from '#main/programs/conversations'
import {
  claudeSessionExists,
  codexHome,
  codexThreadOf,
  findCodexRollout,
  holdsRecords,
  locateClaudeSession,
  SESSION_STORES,
} from '#main/programs/sessions'
import type { Launch, LaunchStage, Terminals } from '#main/programs/terminals'
import { isInside, isThere, readWithRetry } from '#shared/platform'
import { createLostTranscriptNote, DELETED_NOTES, damagedNote } from './lost-transcript.ts'

export interface LocateStageDeps {
  notePane: Terminals['notePane']
  fileOf: Conversations['fileOf']
}

/**
 * Where the conversation belongs: the user has moved it by a command of its program, or begun it elsewhere by starting that
 * anew. Nobody goes on in another pane's copy.
 */
async function movedTo({ options, extras }: Launch): Promise<string | undefined> {
  const { agent, agentSessionId: id, cwd, freshSession } = options
  if (!id || freshSession || (agent !== 'claude' && agent !== 'codex')) return undefined
  const store = SESSION_STORES[agent]
  const folder = await store.movedTo?.(id, { home: store.home(extras.env, cwd), cwd })
  const { mainFolder = cwd } = extras
  if (!folder || !(await isThere(folder))) return undefined
  // The workspace may be a subfolder of the project, beside which the copies are.
  if (originOf(folder) !== folder || isInside(worktreesDirOf(mainFolder), folder)) return undefined
  // The programs know the folder behind a link.
  if ((await realpath(folder)) === (await realpath(cwd))) return undefined
  // A pane with a copy of its own works there, whatever was done in the project itself before.
  return extras.mainFolder && isInside(mainFolder, folder) ? undefined : folder
}

/** Saved panes may name the file in which Codex went on after a step back, by that one's own id, for its session. */
function codexSessionOf({ options, extras }: Launch): string | undefined {
  const { agent, agentSessionId: id } = options
  const file = agent === 'codex' && id ? findCodexRollout(id, codexHome(extras.env)) : undefined
  return (file && codexThreadOf(file)) || id
}

/** A file that is only in use for a moment is waited for. */
const isSound = (file: string): Promise<boolean> => readWithRetry(() => holdsRecords(file)).catch(() => false)

/**
 * Looks for the file of a pane's conversation in the home that earlier stages chose, and tells when the program will not go on
 * with it. Lost is also every conversation whose folder is gone: a plain shell starts in the program's place.
 */
export function createLocateStage({ notePane, fileOf }: LocateStageDeps) {
  const neverSavedNote = createLostTranscriptNote(claudeSessionExists)
  const lost = new WeakSet<Launch>()
  /** By pane: the conversation that its Claude Code was last told to begin. */
  const begun = new Map<string, string>()
  /**
   * Conversations that Claude Code has, but not in the home that we know: the project or a command of the user's own has named
   * another to it.
   */
  const elsewhere = new Set<string>()

  function tell(launch: Launch, note: string | false | undefined) {
    if (!note) return
    lost.add(launch)
    notePane(launch.options.paneId, note)
  }

  /** The session had a file, which is gone. */
  async function deletedNote(provider: 'claude' | 'codex', sessionId: string): Promise<string | false> {
    const file = await fileOf({ provider, sessionId }).catch(() => undefined) // only a note depends on it
    return file !== undefined && !(await isThere(file)) && DELETED_NOTES[provider](sessionId)
  }

  async function locateClaude(launch: Launch, id: string) {
    const { options, extras } = launch
    const { cwd, freshSession, resume } = options
    const home = extras.env.CLAUDE_CONFIG_DIR || claudeHome()
    const place = { home, cwd, fresh: freshSession === true && !resume }
    // A session that cannot be looked up is treated as one that was not found.
    const session = await locateClaudeSession(id, place).catch(() => undefined)
    extras.sessionExists = session?.transcript
    if (!session?.transcript && elsewhere.has(id)) {
      extras.sessionExists = true
      return undefined
    }
    if (!session?.transcript) begun.set(options.paneId, id)
    // It would only say that it finds no conversation, and leave a bare shell.
    if (resume && session?.path && !(await isSound(session.path))) return { refuse: damagedNote(id, session.path) }
    const isGone = resume && !session?.transcript
    tell(launch, (isGone && (await deletedNote('claude', id))) || neverSavedNote(options, home, session))
    return undefined
  }

  /** In the place of a conversation that it can't open, Codex lists the others. */
  async function locateCodex(launch: Launch, id: string) {
    if (!launch.options.resume) return
    const file = findCodexRollout(id, codexHome(launch.extras.env))
    tell(launch, file ? !(await isSound(file)) && damagedNote(id, file) : await deletedNote('codex', id))
  }

  const stage: LaunchStage = {
    name: 'locate',
    async run(launch) {
      const { options } = launch
      begun.delete(options.paneId)
      if (!(await isThere(options.cwd))) return void lost.add(launch)
      options.agentSessionId = codexSessionOf(launch)
      // Codex gets a copy of its own when its account is chosen.
      if (options.agent === 'claude' && options.resume) {
        const { agentSessionId: nativeSessionId, cwd = '' } = options
        await takeSessionAlong({ engine: 'claude', nativeSessionId, cwd, inPane: true }, launch.extras.env)
      }
      // The program would go on elsewhere than it knows.
      options.cwd = (await movedTo(launch).catch(() => undefined)) ?? options.cwd
      const { agent, agentSessionId: id } = options
      if (id && agent === 'claude') return locateClaude(launch, id)
      if (id && agent === 'codex') await locateCodex(launch, id)
      return undefined
    },
  }

  /** Whether the pane's Claude Code refuses to begin a conversation that it has already: the next one goes on with it. */
  function isRefused(paneId: string, rows: readonly string[]): boolean {
    const id = begun.get(paneId)
    // Narrow panes break the line anywhere.
    if (!id || !rows.join('').replace(/\s/g, '').includes(`SessionID${id}isalreadyinuse`)) return false
    elsewhere.add(id)
    return true
  }

  return {
    stage,
    isLost: (launch: Launch) => lost.has(launch),
    isRefused,
    /** Claude Code has begun that conversation, or a new one is about to go on with it; false when that was so before. */
    endRefusal: (paneId: string): boolean => begun.delete(paneId),
  }
}
