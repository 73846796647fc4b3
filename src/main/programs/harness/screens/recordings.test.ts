// The readers against what the real programs showed in panes of four widths. `npm run test:agents` records that anew.

import { readFileSync } from 'node:fs'
import { fileURLToPath } from 'node:url'
import { expect, test } from 'vitest'
import type { AgentStatus, HarnessId } from '#shared/programs/harness'
import { opencodeAnswer } from './opencode.ts'
import { screenOf } from './programs.ts'
import { shownQuestion } from './question.ts'

const PROGRAMS: Record<string, HarnessId> = {
  claude: 'claude',
  codex: 'codex',
  opencode1: 'opencode',
  opencode2: 'opencode',
}

/** Each begins with "== state width". */
function recorded(program: string) {
  const file = fileURLToPath(new URL(`recordings/${program}.txt`, import.meta.url))
  const [, ...screens] = readFileSync(file, 'utf8').trimEnd().split(/^== /m)
  return screens.map((screen) => {
    const [head = '', ...rows] = screen.replace(/\n$/, '').split('\n')
    const [state = '', width = ''] = head.split(' ')
    return { program, state, width, rows }
  })
}

const STATUS: Record<string, AgentStatus> = {
  opened: 'idle',
  answered: 'idle',
  working: 'working',
  thinking: 'working',
  writing: 'working',
  asking: 'waiting',
  questioning: 'waiting',
  wondering: 'waiting',
  retrying: 'working',
  refused: 'idle',
  limited: 'idle',
  compacting: 'working',
}
/** OpenCode 1.x tries again until the limit is reset. */
const LIMITED_OPENCODE1 = 'working'

/** At this width the footer has no room for the only sign of work. The hooks tell the status. */
const UNTOLD = ['claude writing 24']

test.each(Object.keys(PROGRAMS).flatMap(recorded))(
  '$program $state, $width columns',
  ({ program, state, width, rows }) => {
    if (UNTOLD.includes(`${program} ${state} ${width}`)) return
    const screen = screenOf(PROGRAMS[program])
    const due = program === 'opencode1' && state === 'limited' ? LIMITED_OPENCODE1 : STATUS[state]
    const isReady = screen?.ready(rows)
    // A screen of Claude Code at rest tells only that it takes a prompt.
    const status = screen?.status(rows) ?? (program === 'claude' && isReady ? 'idle' : undefined)
    expect([status, isReady]).toEqual([due, due === 'idle'])
    const question = shownQuestion(rows)
    if (state === 'asking') expect(question).toContain('touch made')
    else if (program === 'codex' && status === 'waiting') expect(question).toBe('Считать дважды?')
    else expect(question).toBe('')
    // 2.x may leave the words of an answer undrawn for long.
    if (program === 'opencode1' && state === 'answered') {
      expect(opencodeAnswer(rows).replace(/\s+/g, ' ')).toBe('Скидка считается один раз')
    }
  },
)
