import { findLinkSpans } from '#pages/kit/links'
import { knows } from '#pages/kit/system'
import { useSettingsStore } from '#pages/model/settings'
import { isDocPath } from '#shared/base'
import { outputText } from '#shared/programs/terminals'
import type { DocWatcher } from '../support/types.ts'

const BUFFER_LIMIT = 8192
/** An agent names a document at the end of its answer, and then falls silent. */
const IDLE_MS = 700
const MAX_PER_FLUSH = 6
const MAX_REMEMBERED = 500

/** The documents that a stretch of output names. */
export function docCandidates(output: string): string[] {
  const paths = findLinkSpans(outputText(output)).flatMap(({ kind, text }) =>
    kind === 'path' && isDocPath(text) ? [text] : [],
  )
  return [...new Set(paths)].slice(0, MAX_PER_FLUSH)
}

const wanted = (): boolean => useSettingsStore.getState().settings.autoOpenAgentDocs === true

/** Proposes the documents that an agent writes about to the main process, which decides what opens. */
export function createDocWatcher(cwd: () => string, enabled: boolean): DocWatcher {
  if (!enabled) return { feed() {}, dispose() {} }
  const proposed = new Set<string>()
  let buffer = ''
  let timer: ReturnType<typeof setTimeout> | undefined
  let disposed = false

  async function propose(text: string): Promise<void> {
    const found = await yelto.pathResolve(text, cwd())
    if (disposed || !found?.exists || found.isDir || !found.path) return
    // An agent also names a document before it writes it, as when it asks for leave.
    const version = `${found.path}|${found.mtimeMs}`
    if (proposed.has(version)) return
    if (proposed.size >= MAX_REMEMBERED) proposed.clear()
    proposed.add(version)
    await yelto.openDoc(found.path)
  }

  function flush(): void {
    const output = buffer
    buffer = ''
    if (disposed || !output || !wanted() || !knows('pathResolve')) return
    // A document that doesn't open by itself is still a link in the output.
    for (const text of docCandidates(output)) propose(text).catch(() => {})
  }

  return {
    feed(output) {
      if (!output || disposed || !wanted()) return
      buffer = (buffer + output).slice(-BUFFER_LIMIT)
      clearTimeout(timer)
      timer = setTimeout(flush, IDLE_MS)
    },
    dispose() {
      disposed = true
      clearTimeout(timer)
      buffer = ''
    },
  }
}
