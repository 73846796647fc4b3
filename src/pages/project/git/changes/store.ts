import { create } from 'zustand'
import { knows } from '#pages/kit/system'
import { messageOf, serialQueues, sharedRuns } from '#shared/base'
import type { GitDiffRecord, GitStatusSnapshot, ReviewAnchor } from '#shared/project/git'

/** The line that a comment is being written on. */
export interface PickedLine {
  anchor: ReviewAnchor
  /** its text */
  quote: string
}

type By<T> = Readonly<Partial<Record<string, T>>>

interface Changes {
  byRoot: By<GitStatusSnapshot>
  loading: By<boolean>
  /** by `diffKey` */
  diffs: By<GitDiffRecord>
  /** the selected file's path in each folder */
  selected: By<string>
  /** by `reviewPlace` */
  picked: By<PickedLine>
  /** The list keeps to the asked folder and leaves out the rest of its repository. */
  onlyHere: boolean

  /**
   * One request at a time for a folder; calls that come meanwhile end in exactly one more. Resolves when the snapshot shows
   * the folder as it was at the call, or later.
   */
  refresh(root: string): Promise<void>
  loadDiff(root: string, path: string, staged: boolean): Promise<void>
  select(root: string, path?: string): void
  pick(root: string, path: string, line?: PickedLine): void
  setOnlyHere(onlyHere: boolean): void
}

export const diffKey = (root: string, path: string, staged: boolean): string => `${root}|${path}|${staged ? 1 : 0}`

/** Names a file whose line is being commented, also where the text is kept that was typed. */
export const reviewPlace = (root: string, path: string): string => `review:${root}|${path}`

/** The file has changes, or a comment is being written on those that it had. */
const isShown = ({ root, files }: GitStatusSnapshot, selected = '', picked: Changes['picked']): boolean =>
  files.some(({ path }) => path === selected) || picked[reviewPlace(root, selected)] !== undefined

const reads = serialQueues()
const diffReads = sharedRuns<void>()
/** By folder: the request that has not begun yet. */
const waiting = new Map<string, Promise<void>>()

export const useChanges = create<Changes>()((set, get) => ({
  byRoot: {},
  loading: {},
  diffs: {},
  selected: {},
  picked: {},
  onlyHere: true,

  refresh(root) {
    if (!root || !knows('gitStatus')) return Promise.resolve()
    const next =
      waiting.get(root) ??
      reads.run(root, () => {
        waiting.delete(root)
        return readStatus(root)
      })
    waiting.set(root, next)
    return next
  },

  async loadDiff(root, path, staged) {
    if (!knows('gitDiff')) return
    const key = diffKey(root, path, staged)
    await diffReads(key, async () => {
      while (!get().diffs[key]) {
        const snapshot = get().byRoot[root]
        const record = await yelto.gitDiff(root, path, { staged }).catch((error: unknown): GitDiffRecord => {
          return { ok: false, path, staged, diff: '', error: messageOf(error) }
        })
        // What was read before a refresh may show the file as it no longer is.
        if (get().byRoot[root] === snapshot) set(({ diffs }) => ({ diffs: { ...diffs, [key]: record } }))
      }
    })
  },

  select: (root, path) => set(({ selected }) => ({ selected: { ...selected, [root]: path } })),
  pick: (root, path, line) => set(({ picked }) => ({ picked: { ...picked, [reviewPlace(root, path)]: line } })),
  setOnlyHere: (onlyHere) => set({ onlyHere }),
}))

async function readStatus(root: string): Promise<void> {
  const { setState: set } = useChanges
  set(({ loading }) => ({ loading: { ...loading, [root]: true } }))
  const snapshot = await yelto.gitStatus(root).catch((error: unknown): GitStatusSnapshot => {
    return { root, repo: false, hasCommits: false, files: [], error: messageOf(error), ts: Date.now() }
  })
  set(({ byRoot, loading, diffs, selected, picked }) => ({
    byRoot: { ...byRoot, [root]: snapshot },
    loading: { ...loading, [root]: false },
    diffs: Object.fromEntries(Object.entries(diffs).filter(([key]) => !key.startsWith(`${root}|`))),
    selected: { ...selected, [root]: isShown(snapshot, selected[root], picked) ? selected[root] : undefined },
  }))
}
