import { setTimeout as sleep } from 'node:timers/promises'
import type { AppPage } from '#desktop'
import type { PtySnapshot } from '#shared/terminals'
import type { PtyBackend } from './backend.ts'
import { appendTermDebug } from './debug-log.ts'
import type { ScrollbackMirror } from './mirror.ts'
import type { PaneNeighbours } from './neighbours.ts'
import type { PageSender, PageWatchers } from './page-watchers.ts'
import type { PaneOutput } from './pane-output.ts'
import type { ScrollbackFiles } from './scrollback-files.ts'
import { readSpawnOptions } from './spawn-options.ts'
import type { SpawnPath } from './spawn-path.ts'
import { isTypedByHuman, sendsLine, typesText } from './typed-input.ts'

const PROMPT_MAX = 100_000
const PROCESS_POLL_MS = 100
const PROCESS_POLLS = 150
/** Browser panes may still be closing when their terminal is deleted. */
const PARTITION_PURGE_MS = 8000

export interface PaneRequestDeps {
  backend(): PtyBackend
  mirror: ScrollbackMirror
  output: PaneOutput
  watchers: PageWatchers
  pages: PageSender
  files: ScrollbackFiles
  spawnPath: SpawnPath
  neighbours: PaneNeighbours
  noteInput(): void
}

const isText = (value: unknown): value is string => typeof value === 'string'
const asText = (value: unknown): string => (isText(value) ? value : '')

/** A message with a pane id; anything else is dropped. */
function paneRecord(value: unknown): Record<string, unknown> & { paneId: string } {
  const record = typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}
  return { ...record, paneId: asText(record.paneId) }
}

/**
 * What pages may ask about panes, named after the channels. Arguments come as the page sent them, the sending page
 * last where it matters.
 */
export function createPaneRequests(deps: PaneRequestDeps) {
  const { backend, mirror, output, watchers, pages, files, spawnPath, neighbours } = deps
  const { harness, autoContinue, limits, sleeper, turns, browser, app } = neighbours
  const readBuffer = (paneId: string) => () => backend().getBuffer(paneId)

  const spawn = (value: unknown, background: boolean) => {
    const options = readSpawnOptions(value)
    if (options) void spawnPath.spawn(options, background)
  }

  /** The human sent a line: what waits for a usage limit gives way, unless the line only answers a dialog. */
  const lineSent = (paneId: string) => {
    if (limits.waiting(paneId) && harness.blockingDialog(mirror.screen(paneId))) limits.userInput(paneId)
    else limits.giveUpContinuation(paneId)
  }

  const purgePartition = (paneId: string) => {
    if (app.quitting() || !browser.partitionFree(paneId)) return
    void browser.purgePartition(paneId)
  }

  return {
    ptySpawn: (options: unknown) => spawn(options, false),
    ptySpawnBackground: (options: unknown) => spawn(options, true),

    ptyInput(message: unknown) {
      const { paneId, data, binary } = paneRecord(message)
      if (!paneId || !isText(data)) return
      deps.noteInput()
      const byHuman = isTypedByHuman(data)
      const text = typesText(data)
      if (text) sleeper.touch(paneId)
      if (sendsLine(data)) lineSent(paneId)
      if (byHuman) harness.input(paneId, data)
      if (byHuman && autoContinue.waiting(paneId)) autoContinue.userInput(paneId)
      if (text) turns.userInput(paneId)
      backend().write(paneId, binary === true ? Buffer.from(data, 'latin1') : data)
    },

    ptyResize(message: unknown) {
      const { paneId, cols, rows } = paneRecord(message)
      if (!paneId || !Number.isInteger(cols) || !Number.isInteger(rows)) return
      const redraws = output.launchOf(paneId)?.agent === 'claude' && backend().has(paneId)
      mirror.resize(paneId, cols as number, rows as number, redraws)
      backend().resize(paneId, cols as number, rows as number)
    },

    ptyKill(message: unknown) {
      const { paneId } = paneRecord(message)
      if (!paneId) return
      spawnPath.cancel(paneId)
      backend().kill(paneId)
    },

    ptyHas: (paneId: unknown): boolean => backend().has(asText(paneId)),

    /** Null when the pane's screen is unknown or shows no input box of Claude Code. */
    ptyInputEmpty(id: unknown): boolean | null {
      const paneId = asText(id)
      return mirror.has(paneId) ? harness.claudeInputEmpty(mirror.screen(paneId).split('\n')) : null
    },

    ptyBuffer(id: unknown): string {
      const paneId = asText(id)
      backend().resetFlow(paneId)
      return output.restorePrefix(paneId) + backend().getBuffer(paneId)
    },

    ptySnapshot: (paneId: unknown): Promise<PtySnapshot | null> => output.snapshot(asText(paneId)),

    ptyWatch(paneId: unknown, page: AppPage) {
      if (isText(paneId) && paneId) watchers.watchPane(paneId, page)
    },
    ptyUnwatch: (paneId: unknown, page: AppPage) => watchers.unwatchPane(asText(paneId), page),
    ptyActivityWatch: (on: unknown, page: AppPage) => watchers.watchActivity(page, on === true),

    ptyAck(message: unknown) {
      const { paneId, seq } = paneRecord(message)
      if (paneId && Number.isFinite(seq)) output.acknowledge(paneId, seq as number)
    },

    /** A spawn may still be prepared when a page asks. */
    async paneAwaitReady(paneId: unknown): Promise<boolean> {
      if (!isText(paneId) || !paneId) return false
      for (let poll = 0; poll < PROCESS_POLLS && !backend().has(paneId); poll++) await sleep(PROCESS_POLL_MS)
      return backend().has(paneId) && harness.waitForReady(paneId, readBuffer(paneId))
    },

    paneIsAsleep: (paneId: unknown): boolean => isText(paneId) && sleeper.isAsleep(paneId) && !backend().has(paneId),

    async paneSubmit(paneId: unknown, text: unknown): Promise<boolean> {
      if (!isText(paneId) || !isText(text) || !text.trim() || text.length > PROMPT_MAX) return false
      limits.giveUpContinuation(paneId)
      await sleeper.wakeAndWait(paneId)
      return harness.submitPrompt(paneId, text, {
        sendText: (typed, enter) => backend().sendText(paneId, typed, enter),
        readBuffer: readBuffer(paneId),
      })
    },

    paneShown: (paneIds: unknown, page: AppPage) =>
      watchers.show(page, Array.isArray(paneIds) ? paneIds.map(String) : []),

    /** The pane was created just now, so other windows don't look for its history. */
    paneFresh: (paneId: unknown, page: AppPage) => pages.broadcast('pane:fresh', asText(paneId), page),

    scrollbackLoad: (paneId: unknown): Promise<string> => files.load(asText(paneId)),

    scrollbackDelete(id: unknown) {
      const paneId = asText(id)
      if (!paneId) return
      mirror.drop(paneId)
      if (backend().has(paneId)) output.noteDeleted(paneId)
      setTimeout(() => purgePartition(paneId), PARTITION_PURGE_MS).unref()
      void files.remove(paneId)
    },

    termDebug(record: unknown) {
      if (typeof record === 'object' && record !== null) void appendTermDebug(record)
    },
  }
}

export type PaneRequests = ReturnType<typeof createPaneRequests>
