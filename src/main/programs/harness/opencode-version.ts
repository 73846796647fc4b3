import { opencodeCliMajor, opencodeMajorSync, prepareOpencodeStore } from '#main/programs/sessions'
import type { SpawnOptions } from '#main/programs/terminals'
import { withDeadline } from '#shared/base'
import { opencodeCommandOf } from './opencode-command.ts'

/** Right after the computer's start a program needs this long even to tell its version. */
const ANSWER_MS = 20_000
/** Short, because the version that was answered the last time is nearly always right. */
const REPEATED_ANSWER_MS = 3_000

/** OpenCode 1.x rejects the options of 2.x, so its version is asked before its pane starts. */
export async function awaitOpencodeVersion(options: SpawnOptions): Promise<undefined> {
  const command = opencodeCommandOf(options)
  if (!command) return
  const known = opencodeMajorSync(command, process.env) !== undefined
  await withDeadline(opencodeCliMajor(command), known ? REPEATED_ANSWER_MS : ANSWER_MS, () => {})
  if (opencodeMajorSync(command, process.env) === 1) await prepareOpencodeStore(command)
}
