import { claudeInputBox } from './claude.ts'
import { codexScreenStatus } from './codex.ts'
import { screenLines } from './rows.ts'

const DIALOG = new RegExp(
  [
    'do you trust',
    'trust this folder',
    'quick safety check',
    'accessing workspace',
    'no, exit',
    'resume a previous session',
    'enter to resume',
    'esc to start new',
    'resuming the full session',
    'resume from summary',
    'remote control',
    'hooks need review',
    'trust all and continue',
    '(?:sign ?in|log ?in)(?: to| with|\\s*$)',
    'login required',
    'select.*(?:session|account|model)',
    'choose.*(?:session|account)',
    'choose the text style',
    'select login method',
    'paste code here',
    'enter to continue',
  ].join('|'),
  'i',
)

/** A question of an agent program stands where its input line would be: typed text would answer it. */
export function blockingDialog(screen: string): boolean {
  const rows = screenLines(screen)
  const codex = codexScreenStatus(rows)
  if (claudeInputBox(rows) || codex === 'idle') return false
  if (codex === 'waiting') return true
  const end = rows.findLastIndex((row) => row.trim() !== '') + 1
  return rows.slice(Math.max(0, end - 30), end).some((row) => DIALOG.test(row))
}
