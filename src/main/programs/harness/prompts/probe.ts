import type { AgentStatusEvent } from '#shared/programs/harness'
import { isMultiplexer } from '#shared/programs/terminals'
import { isShellPane, paneHarness } from '../pane-harness.ts'
import { asksForTrust } from '../screens/question.ts'
import { isOpenQuestion } from '../status/statuses.ts'
import { withPathQuoted } from './begun-path.ts'
import type { ReadinessProbe } from './delivery.ts'
import {
  asksHuman,
  asksInRow,
  boxBesideQuestion,
  goalStopped,
  harnessOnScreen,
  holdsPrompt,
  inputStateFor,
  isInShell,
  lacksInputLine,
  lastEnter,
  offScreen,
  promptReadyFor,
  restsWith,
  shortPastes,
  showsBarePrompt,
  showsPart,
  showsTyped,
} from './readiness.ts'
import { ownSendKeys } from './send-key.ts'
import { folderInPane, programInShell, shellTakesInput } from './waiting-shell.ts'

export interface ProbeSources {
  /** the visible rows of the pane's screen; none while it has no screen */
  rows(paneId: string): readonly string[] | undefined
  /** the same rows without their dim text */
  undimmed(paneId: string): readonly string[]
  rowsToCursor(paneId: string): readonly string[]
  /** what stands in the input box of this program */
  typedLines(paneId: string, harness: string): string
  /** The pane's program shows another session than its own, which would get what is typed. */
  showsOtherSession(paneId: string): boolean
  statusOf(paneId: string): AgentStatusEvent | undefined
  readBuffer(paneId: string): string
  /** The pane's program has the whole screen. */
  fullScreen(paneId: string): boolean
  /** where the pane's program was started, and what tells it where its files are */
  sessionOf(paneId: string): { cwd: string; storeEnv?: NodeJS.ProcessEnv } | undefined
  /** Calls back when the rows show all that the program has printed by now. */
  afterParsed(paneId: string, action: () => void): void
}

/** Reads from a pane whether its agent program takes a prompt. */
export const createReadinessProbe = (sources: ProbeSources): ReadinessProbe => {
  const { rows, undimmed, rowsToCursor, typedLines, statusOf, readBuffer, fullScreen, sessionOf, afterParsed } = sources
  const read = <T>(paneId: string, reader: (harness: string | undefined, rows: readonly string[]) => T | null) => {
    const shown = rows(paneId)
    return shown ? reader(harnessOnScreen(paneHarness(paneId), shown), shown) : null
  }
  return {
    promptReady: (paneId) => read(paneId, promptReadyFor),
    inputState: (paneId) =>
      read(paneId, (harness, shown) =>
        sources.showsOtherSession(paneId) ? 'blocked' : inputStateFor(harness, shown, undimmed(paneId)),
      ),
    showsTyped: (paneId, text, atShell = false) =>
      read(paneId, (harness, shown) => {
        if (harness && !atShell) return showsTyped(harness, undimmed(paneId), text, shown)
        // A program that draws a cursor of its own may have left the real one anywhere.
        return isInShell(rowsToCursor(paneId), text) || isInShell(undimmed(paneId), text)
      }) ?? false,
    typedLines: (paneId) => read(paneId, (harness) => (harness ? typedLines(paneId, harness) : '')) ?? '',
    shortPastes: (paneId) => read(paneId, (harness, shown) => shortPastes(harness, shown) ?? null) ?? undefined,
    holdsPrompt: (paneId) => read(paneId, holdsPrompt) ?? false,
    goalStopped: (paneId) => read(paneId, (harness, shown) => goalStopped(harness, shown) ?? null) ?? undefined,
    showsPart: (paneId) => showsPart(rows(paneId) ?? []),
    asksInRow: (paneId, atShell) => asksInRow(undimmed(paneId), atShell),
    holdsLaunch: (paneId) => fullScreen(paneId) || asksInRow(undimmed(paneId), true),
    showsBarePrompt: (paneId) => showsBarePrompt(undimmed(paneId)),
    asksHuman: (paneId) => isOpenQuestion(statusOf(paneId)) || (read(paneId, asksHuman) ?? false),
    boxBesideQuestion: (paneId, typed) =>
      read(paneId, (harness, shown) => boxBesideQuestion(harness, shown, typed)) ?? false,
    async asksForTrust(paneId) {
      await new Promise<void>((resolve) => afterParsed(paneId, resolve))
      // The question may still be in view when its program has left, and any program may run in a shell pane.
      return asksForTrust(rows(paneId) ?? []) && !(await shellTakesInput(paneId))
    },
    lastEnter: (paneId) => read(paneId, lastEnter) ?? undefined,
    ownSendKeys: (paneId, text) => ownSendKeys(paneHarness(paneId), sessionOf(paneId)?.storeEnv, text),
    // A program that has only started has no status yet.
    restsWith: (paneId, text) =>
      (statusOf(paneId)?.status ?? 'idle') === 'idle' &&
      (read(paneId, (harness, shown) => restsWith(harness, shown, undimmed(paneId), text)) ?? false),
    offScreen: (paneId) => read(paneId, offScreen) ?? false,
    lacksInputLine: (paneId) => read(paneId, lacksInputLine) ?? false,
    readBuffer,
    atShell: shellTakesInput,
    inFullScreen: async (paneId) =>
      isShellPane(paneId) && fullScreen(paneId) && !isMultiplexer((await programInShell(paneId)) ?? ''),
    withPathQuoted: (paneId, text) =>
      withPathQuoted(text, paneHarness(paneId), async () => {
        const { cwd = '', storeEnv } = sessionOf(paneId) ?? {}
        return { folder: (await folderInPane(paneId).catch(() => '')) || cwd, home: storeEnv?.CLAUDE_CONFIG_DIR }
      }),
    isShellPane,
  }
}
