import { renameSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished, vi } from 'vitest'
import { folderAt, testRepo } from '#main/base/git/testing'
import { isTrusted, trustFolder } from '#main/base/trust'
import type { Launch, SpawnOptions } from '#main/programs/terminals'
import { createEvents } from '#shared/base'
import { treeCalls } from './contents/tree-calls.ts'
import { type CopiesDeps, createCopies } from './subsystem.ts'

const FILES = { '.gitignore': 'deps/\ndist/\n.env\n', 'a.txt': 'one\ntwo\nthree\n' }

/** Without a thread. */
export const trees: CopiesDeps['trees'] = {
  bringTrees: async (job) => treeCalls.bringTrees(job),
  changedPackages: async (...args) => treeCalls.changedPackages(...args),
  onlyInCopy: async (...args) => treeCalls.onlyInCopy(...args),
  installedIn: async (folders) => treeCalls.installedIn(folders),
}

/**
 * One run of the application, as far as copies take part in it. `outlived`: panes whose programs run since the last one.
 * `resumed`: those whose interrupted turn is continued.
 */
export async function startCopies(
  root: string,
  paneIds = ['pane-a', 'pane-b'],
  { outlived = [], resumed = [] }: { outlived?: string[]; resumed?: string[] } = {},
) {
  const stored = createEvents<Record<string, [unknown]>>('stored')
  const terminals = createEvents<Record<string, [unknown]>>('terminals')
  const harness = createEvents<Record<string, unknown[]>>('harness')
  const running = new Set(outlived)
  const notes: string[] = []
  /** By pane: where its program works, which the user has taken there by a conversation in its own list. */
  const wentTo: Record<string, string> = {}
  const broadcast = vi.fn()
  const trusts = vi.fn<CopiesDeps['shell']['trusts']>((folder) => isTrusted(folder))
  const answered = vi.fn()
  const askedBeforeStart = vi.fn((_options: SpawnOptions, _question: string) => answered)
  const copies = createCopies({
    shell: { broadcast, trusts },
    stored: { on: stored.on },
    harness: { askedBeforeStart, on: harness.on },
    trees,
    trash: async (path: string) => renameSync(path, join(homedir(), 'trash')),
    continuation: { goesOn: (paneId: string) => resumed.includes(paneId) },
    conversations: { panes: { folderOf: async ({ id }: { id: string }) => wentTo[id] } },
    terminals: {
      on: terminals.on,
      has: (paneId: string) => running.has(paneId),
      notePane: (_paneId: string, text: string) => notes.push(text),
    },
  } as unknown as CopiesDeps)
  onTestFinished(copies.stop)

  const save = (
    panes: (string | object)[],
    workspace = {},
    event: 'workspacesSaved' | 'workspacesLoaded' = 'workspacesSaved',
  ) => {
    const listed = panes.map((pane) => (typeof pane === 'string' ? { id: pane, title: `Окно ${pane}` } : pane))
    stored.emit(event, { workspaces: [{ id: 'w', root, panes: listed, ...workspace }] })
  }
  const exit = (paneId: string) => {
    running.delete(paneId)
    terminals.emit('exited', { paneId })
  }
  save(paneIds, {}, 'workspacesLoaded')
  for (const step of copies.start) await step.run()

  return {
    notes,
    broadcast,
    trusts,
    askedBeforeStart,
    answered,
    beginTurn: (paneId: string) => harness.emit('status', { paneId, status: 'working' }),
    endTurn: (paneId: string) => harness.emit('status', { paneId, status: 'idle' }),
    askUser: (paneId: string) => harness.emit('status', { paneId, status: 'waiting' }),
    /** The user starts Claude Code in the pane's shell. */
    startAnew: (paneId: string, folder: string) => harness.emit('beganAnew', paneId, folder),
    /** Without a deadline: on a busy machine git may need longer than a user waits. */
    async unreleased(...paneIds: string[]) {
      vi.useFakeTimers({ toFake: ['setTimeout'] })
      try {
        return await copies.requests['parallel:unreleased'](paneIds)
      } finally {
        vi.useRealTimers()
      }
    },
    useTool: (paneId: string) => harness.emit('claudeHook', { paneId, event: 'PreToolUse' }),
    /** He chooses an earlier conversation in it. */
    resume: (paneId: string, sessionId: string) =>
      harness.emit('claudeHook', { paneId, event: 'SessionStart', source: 'resume', sessionId }),
    remove: (paneId: string) => terminals.emit('removed', paneId),
    running,
    wentTo,
    save,
    exit,
    changeProject: copies.changeProject,
    hiddenWork: copies.hiddenWork,
    refreshSettings: copies.refreshSettings,
    requests: copies.requests,
    /** Once a day. */
    tidy: () => Promise.all(copies.upkeep.map(({ run }) => run())),
    joinMemory: copies.joinMemory,
    view: async (paneId: string) => (await copies.requests['parallel:list']()).find((view) => view.paneId === paneId),
    /** As the release script asks. */
    ask: (paneId: string, command: string, body = {}, waits = () => true) =>
      copies.parallelHandle(command, body, paneId, waits),

    /** Answers the folder in which the program starts. */
    async launch(paneId: string, more: Partial<SpawnOptions> = {}) {
      const options = { paneId, workspaceId: 'w', agent: 'claude', cwd: root, freshSession: true, ...more }
      const launch: Launch = { options, extras: { env: {}, settingsEnv: {}, configOverrides: [] }, background: false }
      for (const stage of [copies.stages.trust, copies.stages.parallel, copies.stages.worktree]) {
        const refusal = await stage.run(launch)
        if (refusal) throw new Error(refusal.refuse)
      }
      running.add(paneId)
      terminals.emit('spawned', launch)
      return { ...folderAt(launch.options.cwd), extras: launch.extras }
    },

    /** Closes all panes but these, and does what follows twenty seconds later. */
    async closeAll(left: (string | object)[] = []) {
      for (const paneId of [...running]) if (!left.includes(paneId)) exit(paneId)
      save(left)
      await copies.cleanupClosed()
    },
  }
}

/** A project that the user trusts, with one commit and an ignored folder, open in a workspace with two panes. */
export async function openProject(files: Record<string, string> = {}, name?: string) {
  const main = testRepo({ ...FILES, ...files }, name)
  await trustFolder(main.root)
  main.write({ 'deps/keep.txt': 'keep' })
  return { main, app: await startCopies(main.root) }
}
