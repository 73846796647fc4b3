import { opencodeCliMajor } from '#main/programs/sessions'
import type { SpawnOptions } from '#main/programs/terminals'
import { withDeadline } from '#shared/base'
import { harnessOf } from '#shared/programs/harness'
import { asCommand, parseOpencodeCommand } from './opencode-command.ts'

const ANSWER_MS = 3000

/** OpenCode 1.x rejects the options of 2.x, so its version is asked before its pane starts. */
export async function awaitOpencodeVersion(options: SpawnOptions): Promise<undefined> {
  if (harnessOf(options) !== 'opencode') return
  const command = parseOpencodeCommand(options.customCommand ?? '', { trusted: options.engineId === 'opencode' })
  if (!command) return
  await withDeadline(opencodeCliMajor(asCommand(command.bin)), ANSWER_MS, () => {})
}
