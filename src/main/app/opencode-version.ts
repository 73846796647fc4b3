import { setTimeout as pause } from 'node:timers/promises'
import { asCommand, parseOpencodeCommand } from '#main/harness'
import { opencodeCliMajor } from '#main/sessions'
import type { SpawnOptions } from '#main/terminals'
import { harnessOf } from '#shared/harness'

const ANSWER_MS = 3000

/** An OpenCode of the first version refuses what the second is started with, so it is asked before its pane starts. */
export async function awaitOpencodeVersion(options: SpawnOptions): Promise<void> {
  if (harnessOf(options) !== 'opencode') return
  const command = parseOpencodeCommand(options.customCommand ?? '', { trusted: options.engineId === 'opencode' })
  if (!command) return
  await Promise.race([opencodeCliMajor(asCommand(command.bin)), pause(ANSWER_MS, undefined, { ref: false })])
}
