import { join } from 'node:path'
import { objectOrEmpty, serialQueue, textOrEmpty } from '#shared/base'
import { atomicJsonFile } from '#shared/platform'
import type { LabelPatch } from '#shared/programs/conversations'

const LABELS_SCHEMA = 'yelto-session-labels/1'
const TITLE_MAX = 200
const LABELS_MAX = 5000

interface ConversationLabel {
  title?: string
  pinned?: true
}

const keyOk = (key: string): boolean => /^[\w.|-]{1,160}$/.test(key) && !/^\.+$/.test(key)

/** Undefined when it says nothing. */
function asLabel(value: unknown): ConversationLabel | undefined {
  const { title, pinned } = objectOrEmpty(value)
  const name = textOrEmpty(title).trim().slice(0, TITLE_MAX)
  return name || pinned === true ? { ...(name && { title: name }), ...(pinned === true && { pinned }) } : undefined
}

function normalize(value: unknown) {
  const labels = Object.entries(objectOrEmpty(objectOrEmpty(value).labels)).flatMap(([key, stored]) => {
    const label = keyOk(key) && asLabel(stored)
    return label ? [[key, label] as const] : []
  })
  return { schema: LABELS_SCHEMA, labels: Object.fromEntries(labels) }
}

/** The user's own titles and pins, kept apart so that they never touch a program's files. */
export function createLabels(sessionsDir: string) {
  const file = atomicJsonFile(join(sessionsDir, 'labels.json'), { fallback: () => normalize({}), normalize })
  const changes = serialQueue()
  let loading: Promise<ReadonlyMap<string, ConversationLabel>> | undefined

  function loadLabels() {
    loading ??= file.load().then(({ labels }) => new Map(Object.entries(labels)))
    return loading
  }

  return {
    loadLabels,
    /** False for a bad key, and for a new label when there are too many. */
    setLabel: (key: string, patch: LabelPatch): Promise<boolean> =>
      changes.run(async () => {
        if (!keyOk(key)) return false
        const labels = new Map(await loadLabels())
        const before = labels.get(key)
        const label = asLabel({ title: patch.title ?? before?.title, pinned: patch.pinned ?? before?.pinned })
        if (label && !before && labels.size >= LABELS_MAX) return false
        if (label) labels.set(key, label)
        else labels.delete(key)
        await file.write({ schema: LABELS_SCHEMA, labels: Object.fromEntries(labels) })
        loading = Promise.resolve(labels)
        return true
      }),
  }
}

export type Labels = ReturnType<typeof createLabels>
