// What a stand-in was started with and what was typed into it, for the test that started it.
import { appendFileSync, mkdirSync, renameSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'

const root = process.env.AGENT_LOG

/** One folder a run; names sort by the time of the start. */
export function openLog(program) {
  if (!root) return { input() {}, note() {} }
  const folder = join(root, `${Date.now()}-${program}-${process.pid}`)
  mkdirSync(folder, { recursive: true })
  const start = { program, args: process.argv.slice(2), cwd: process.cwd(), env: process.env, pid: process.pid }
  // Tests look for the file all the time: it appears when it is whole.
  writeFileSync(join(folder, 'start.part'), JSON.stringify(start, null, 2))
  renameSync(join(folder, 'start.part'), join(folder, 'start.json'))
  const append = (file, record) =>
    appendFileSync(join(folder, file), `${JSON.stringify({ at: Date.now(), ...record })}\n`)
  return {
    input: (data) => append('input.jsonl', { data }),
    /** Something that the program did: a turn's end, a hook that it ran. */
    note: (event, details) => append('events.jsonl', { event, ...details }),
  }
}
