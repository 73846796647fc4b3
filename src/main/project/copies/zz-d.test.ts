import { appendFileSync } from 'node:fs'
import { expect, test, vi } from 'vitest'
import { openProject } from './testing.ts'

vi.setConfig({ testTimeout: 1_500_000 })
const log = (text: string) => appendFileSync('/tmp/d-random.log', `${text}\n`)
test.each((process.env.SEEDS ?? '1').split(',').map(Number))('random %i', async (seed) => {
  let state = seed * 7919 + 13
  const random = (n: number) => {
    state = (state * 1103515245 + 12345) & 0x7fffffff
    return (state >> 8) % n
  }
  const { main, app } = await openProject()
  main.git('config', 'user.name', 'u')
  main.git('config', 'user.email', 'u@u')
  const panes = { 'pane-a': await app.launch('pane-a'), 'pane-b': await app.launch('pane-b') }
  const status = new Map<string, 'new' | 'in' | 'gone' | 'either'>()
  const owner = new Map<string, string>()
  let count = 0
  const filesIn = () => new Set(main.committed().filter((f) => /^[wu]\d/.test(f)))
  const afterUser = (before: Set<string>) => {
    const now = filesIn()
    for (const f of before) if (!now.has(f)) status.set(f, status.get(f) === 'either' ? 'either' : 'gone')
  }
  const viaPr = new Set<string>()
  for (let step = 0; step < Number(process.env.STEPS ?? 30); step++) {
    const before = filesIn()
    const pane = random(2) ? 'pane-a' : 'pane-b'
    const copy = panes[pane as 'pane-a']
    const what = random(11)
    const depth = Number(main.git('rev-list', '--count', 'HEAD'))
    const k = Math.min(1 + random(3), depth - 1)
    log(`${seed}.${step} what=${what} ${pane} k=${k}`)
    if (what <= 2) {
      for (let n = 1 + random(3); n > 0; n--) {
        const name = `w${++count}.txt`
        if (random(3)) copy.commit({ [name]: `${count}\n` }, name)
        else copy.write({ [name]: `${count}\n` })
        status.set(name, 'new')
        owner.set(name, pane)
      }
    } else if (what <= 5) {
      const reply = await app.ask(pane, 'start', { note: `release ${step}` })
      log(reply.text.split('\n').slice(0, 3).join(' | '))
      expect(reply.code).toBe(0)
      await app.ask(pane, 'done')
      const now = filesIn()
      for (const [f, s] of status) {
        if (s === 'new' && owner.get(f) === pane) {
          expect([f, now.has(f)]).toEqual([f, true])
          status.set(f, 'in')
        } else if (s === 'new') expect([f, now.has(f)]).toEqual([f, false])
        else if (s === 'gone') expect([f, now.has(f), 'gone']).toEqual([f, false, 'gone'])
        else if (s === 'in') expect([f, now.has(f), 'in']).toEqual([f, true, 'in'])
        else if (s === 'either' && now.has(f)) status.set(f, 'in')
      }
      expect(copy.git('status', '--porcelain')).toBe('')
      expect(main.git('status', '--porcelain')).toBe('')
    } else if (what === 6) {
      const name = `u${++count}.txt`
      main.commit({ [name]: `${count}\n` }, name)
      status.set(name, 'in')
      owner.set(name, 'user')
    } else if (what === 7 && k > 0) {
      main.git('reset', '-q', '--hard', `HEAD~${k}`)
      afterUser(before)
      for (const f of viaPr) if (status.get(f) === 'gone') status.set(f, 'either')
    } else if (what === 8 && k > 0) {
      main.git('reset', '-q', '--soft', `HEAD~${k}`)
      main.git('commit', '-q', '--allow-empty', '-m', 'squashed')
    } else if (what === 9 && k > 0) {
      main.git('checkout', '-q', '-B', 'upstream', `HEAD~${k}`)
      const name = `u${++count}.txt`
      main.commit({ [name]: `${count}\n` }, name)
      status.set(name, 'in')
      owner.set(name, 'user')
      main.git('rebase', '-q', 'upstream', 'main')
    } else if (what === 10) {
      const branch = copy.git('rev-parse', '--abbrev-ref', 'HEAD')
      try {
        main.git('merge', '--squash', branch)
        main.git('commit', '-q', '--allow-empty', '-m', 'pull request')
        const now = filesIn()
        for (const f of now) {
          if (!before.has(f)) {
            viaPr.add(f)
            status.set(f, 'in')
          }
        }
      } catch {
        main.git('reset', '-q', '--hard')
      }
    }
  }
})
