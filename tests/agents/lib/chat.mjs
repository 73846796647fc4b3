// The chat side that the stand-ins share: turns without a terminal, which the prompt steers.
import { exec } from 'node:child_process'
import { existsSync, readFileSync } from 'node:fs'
import { createInterface } from 'node:readline'
import { setTimeout as sleep } from 'node:timers/promises'
import { promisify } from 'node:util'

/** Lines that are no JSON, and JSON that is no message or one with the wrong insides. */
export const GARBAGE = [
  'Warning: не JSON',
  '{"type":"assistant","message":{"con',
  'null',
  '[1]',
  '{"type":"assistant","message":{"content":[null,7]}}',
  '{"type":"stream_event","event":"x"}',
  '{"type":"item.completed","item":7}',
  '{"method":"item/completed","params":{"item":null}}',
  '{"type":"message.part.updated","properties":null}',
  '{"id":987654,"result":7}',
]

export const writeLine = (message) => process.stdout.write(`${JSON.stringify(message)}\n`)

/** Hands over each line of the standard input, and resolves when it is closed. */
export async function readLines(log, take) {
  for await (const line of createInterface({ input: process.stdin })) {
    log.input(line)
    take(JSON.parse(line))
  }
}

/** Questions to the application that wait for its answer; a stop ends the wait. */
export function createQuestions() {
  const open = new Map()
  return {
    wait: (id, signal) =>
      new Promise((resolve, reject) => {
        open.set(id, resolve)
        signal.addEventListener('abort', () => reject(signal.reason), { once: true })
      }).finally(() => open.delete(id)),
    answer: (id, answer) => open.get(id)?.(answer),
    /** Nobody can answer any more. */
    refuseAll() {
      for (const answer of open.values()) answer({ behavior: 'deny' })
    },
  }
}

/** What the application adds about an earlier turn steers nothing. */
export const withoutRecall = (prompt) => prompt.replace(/\s*<interrupted-turn>.*?<\/interrupted-turn>/gs, '')

/**
 * Plays one turn. `program` speaks its protocol: `text()` and `thought()` give `{ piece, end }`, `tool({ command })` or
 * `tool({ file })` gives `{ ask, end }`; `question`, `plan`, `garbage`, `commandEnv` and further `words` are optional.
 * Answers `{ answer }`, `{ failure }` or `{ stopped }`.
 */
export async function playTurn(sent, program, signal) {
  const prompt = withoutRecall(sent)
  const wait = (ms) => sleep(ms, undefined, { signal })
  const outcome = { answer: `Готово: ${prompt.split('\n')[0]}` }
  let answered = false

  function say(text, stream = program.text()) {
    for (const piece of text.match(/\S*\s*/g).filter(Boolean)) stream.piece(piece)
    stream.end(text)
  }
  const answerWith = (answer) => Object.assign(outcome, { answer })

  const steps = {
    __proto__: null,
    ответь: (text) => answerWith(text.replaceAll('\\n', '\n')),
    /** A test may write the answer only when all else is ready. */
    async файл(path) {
      const read = () => existsSync(path) && readFileSync(path, 'utf8')
      while (!read()) await wait(20)
      answerWith(read())
    },
    скажи: (text) => say(text),
    async думай(seconds) {
      const thought = program.thought()
      thought.piece('Размышляю')
      await wait(Number(seconds || 1) * 1000)
      thought.end('Размышляю')
    },
    инструмент: (command) => program.tool({ command: command || 'ls' }).end(true, 'ok'),
    async выполни(command) {
      const tool = program.tool({ command })
      const { stdout } = await promisify(exec)(command, { env: await program.commandEnv?.() })
      tool.end(true, stdout)
    },
    сбой: (command) => program.tool({ command: command || 'ls' }).end(false, 'не вышло'),
    правь: (file) => program.tool({ file }).end(true, 'ok'),
    вывод: (size) => program.tool({ command: 'cat big' }).end(true, 'я'.repeat(Number(size))),
    async спроси(command) {
      const tool = program.tool({ command: command || 'npm test' })
      if (!(await tool.ask())) return tool.end(false, 'отказано')
      await wait(Number(/sleep (\d+)/.exec(command)?.[1] ?? 0) * 1000)
      tool.end(true, 'ok')
    },
    async уточни(text) {
      // Without a tool for questions, the turn ends with it.
      if (!program.question) return answerWith(text)
      answerWith(`Ответ: ${(await program.question(text, ['Да', 'Нет'])) ?? 'нет ответа'}`)
    },
    план: (text) => program.plan?.(text.replaceAll('\\n', '\n')),
    async поток(amounts) {
      const [count, perSecond = 200] = amounts.split(' ').map(Number)
      const stream = program.text()
      const startedAt = performance.now()
      let whole = ''
      for (let at = 0; at < count; at++) {
        const early = startedAt + (at * 1000) / perSecond - performance.now()
        if (early > 0) await wait(early)
        const piece = `${at}@${Date.now()} `
        whole += piece
        stream.piece(piece)
      }
      stream.end(whole)
      answerWith(whole)
      answered = true
    },
    мусор: program.garbage ?? (() => process.stdout.write(`${GARBAGE.join('\n')}\n`)),
    упади: () => Object.assign(outcome, { failure: 'API Error: Unable to connect to API' }),
    выйди: (code) => new Promise(() => process.stdout.write('', () => process.exit(Number(code || 0)))),
    ...program.words,
  }

  try {
    for (const part of prompt.split(';')) {
      const [verb, ...rest] = part.trim().split(/\s+/)
      await steps[verb.toLowerCase()]?.(rest.join(' '))
    }
  } catch (error) {
    if (signal.aborted) return { stopped: true }
    throw error
  }
  if (outcome.failure) return { failure: outcome.failure }
  if (!answered) say(outcome.answer)
  return outcome
}
