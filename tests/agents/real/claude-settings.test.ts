import { randomUUID } from 'node:crypto'
import { appendFileSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, onTestFinished, test } from 'vitest'
import type { Launch } from '#main/programs/terminals'
import { PANE, startPanes } from './panes.ts'
import { configure } from './turns.ts'

test("with Vim's keys, and no line about how long a turn took, Claude Code gets whole prompts and its answers are told", async () => {
  const panes = await startPanes()
  onTestFinished(panes.close)
  configure(panes)
  panes.write('.claude/settings.json', JSON.stringify({ editorMode: 'vim', showTurnDuration: false }))
  for (const { run } of panes.harness.start) await run() // installs the hooks
  panes.spawn({ agent: 'claude', permissionMode: 'default', agentSessionId: randomUUID() })
  const screen = () => panes.rows().join('\n')
  await panes.until(() => screen().includes('-- INSERT --'))

  expect(await panes.submit('думай 8; ответь раз')).toEqual({ ok: true })
  await panes.until(() => panes.status() === 'working')
  // The first Escape stops nothing: from then on letters are commands.
  panes.press('\x1b')
  await panes.until(() => !screen().includes('-- INSERT --'))
  await panes.until(() => panes.completions().length === 1)

  const prompt = 'ответь dd\niA0x: два'
  expect(await panes.submit(prompt)).toEqual({ ok: true })
  await panes.until(() => panes.completions().length === 2)
  expect(panes.model.requests.map(({ prompts }) => prompts.at(-1))).toEqual(['думай 8; ответь раз', prompt])
  expect(panes.completions()).toEqual(['раз', 'dd\niA0x: два'])
  expect(panes.course()).toEqual(['working', 'idle', 'working', 'idle'])
  expect(screen()).not.toMatch(/ for \d+s/)
})

test('with less motion Claude Code works until it has answered, also while its user types on', async () => {
  const panes = await startPanes()
  onTestFinished(panes.close)
  configure(panes)
  panes.write('.claude/settings.json', JSON.stringify({ prefersReducedMotion: true }))
  for (const { run } of panes.harness.start) await run() // installs the hooks
  panes.spawn({ agent: 'claude', permissionMode: 'default', agentSessionId: randomUUID() })
  await panes.ready()
  expect(await panes.submit('думай 10; ответь раз')).toEqual({ ok: true })
  await panes.until(() => panes.status() === 'working')
  panes.press('а ещё')
  await panes.until(() => panes.completions().length === 1)
  expect([panes.course(), panes.unanswered]).toEqual([['working', 'idle'], []])
})

test('a folder that Claude Code may work in "for this session" is still allowed after a sleep of the pane', async () => {
  const panes = await startPanes()
  onTestFinished(panes.close)
  configure(panes)
  const { instructions } = panes.harness.stages
  panes.terminals.stages.push(instructions)
  for (const { run } of panes.harness.start) await run() // installs the hooks
  panes.write('api/notes.txt', 'заметка')
  const [folder, agentSessionId] = [join(panes.home, 'api'), randomUUID()]
  const shows = (text: string) => panes.until(() => panes.rows().join('\n').includes(text))
  const start = async () => {
    panes.spawn({ agent: 'claude', permissionMode: 'default', agentSessionId })
    await panes.ready()
  }
  await start()
  expect(await panes.submit('ответь раз')).toEqual({ ok: true })
  await panes.until(() => panes.completions().length === 1)
  panes.press(`/add-dir ${folder}`)
  await shows(`/add-dir ${folder}`)
  panes.press('\r')
  await shows('❯ No, leave it out')
  panes.press('\x1b[B')
  await shows('❯ Yes, add it')
  panes.press('\r')
  await shows('❯ 1. Yes, for this session')
  panes.press('\r')
  await shows('as a working directory for this session')
  await panes.until(async () => {
    const next = { options: { paneId: PANE, agent: 'claude' }, extras: {} } as Launch
    await instructions.run(next)
    return next.extras.addedFolders?.length
  })

  panes.terminals.suspend(PANE, true)
  await panes.until(() => !panes.terminals.has(PANE))
  await start()
  expect(await panes.submit(`прочитай ${folder}/notes.txt; ответь два`)).toEqual({ ok: true })
  await panes.until(() => panes.completions().length === 2 || panes.status() === 'waiting')
  expect(panes.completions()).toEqual(['раз', 'два'])
})

const OTHER_HOME = "alias claude='CLAUDE_CONFIG_DIR=~/.claude-work claude'\n"

test.each([
  ['whose hooks the user has switched off', { disableAllHooks: true }, ''],
  ['that has another configuration folder by an alias', {}, OTHER_HOME],
])('Claude Code %s tells its answers all the same, and the conversation after "/clear"', async (_, settings, alias) => {
  const panes = await startPanes()
  onTestFinished(panes.close)
  configure(panes)
  panes.write('.claude/settings.json', JSON.stringify(settings))
  panes.write('.claude-work/.claude.json', readFileSync(join(panes.home, '.claude.json'), 'utf8'))
  appendFileSync(join(panes.home, '.bash_profile'), alias)
  for (const { run } of panes.harness.start) await run() // installs the hooks
  panes.spawn({ agent: 'claude', permissionMode: 'default', agentSessionId: randomUUID() })
  await panes.ready()
  expect(await panes.submit('думай 4; ответь раз')).toEqual({ ok: true })
  await panes.until(() => panes.completions().length + panes.unanswered.length === 1)
  expect(await panes.submit('/clear')).toEqual({ ok: true })
  expect(await panes.submit('думай 15; ответь два')).toEqual({ ok: true })
  // Who quits in the middle of this turn comes back to it.
  await panes.until(() => panes.asked('bindCodexSession').length === 1)
  expect(panes.rows().filter((row) => /^●\s*два/.test(row))).toEqual([])
  await panes.until(() => panes.completions().length + panes.unanswered.length === 2)
  expect([panes.completions(), panes.unanswered, panes.posts]).toEqual([['раз', 'два'], [], []])
  expect(panes.course()).toEqual(['working', 'idle', 'working', 'idle'])
  expect(panes.asked('bindCodexSession')).toHaveLength(1)
})
