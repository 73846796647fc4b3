// The terminal side that the stand-ins share: an input box, a painted screen, and turns that the typed text steers.
import { readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'

/** How long a turn works when its prompt asks for nothing else. */
const TURN_MS = Number(process.env.AGENT_TURN_MS ?? 300)
const SPINNER_MS = 500
/** The real programs show nothing for one to five seconds. */
const START_MS = Number(process.env.AGENT_START_MS ?? 0)
const KEYS = /\x1b\[[0-9;?]*[ -/]*[@-~]|\x1bO.|\x1b\r|[\s\S]/gu
const VERSION_REPLY = /\x1bP[^\x1b]*\x1b\\/g
const UNFINISHED_KEY = /\x1b\[[0-9;?]*$/

export const flagValue = (args, ...names) => {
  const at = args.findIndex((arg) => names.includes(arg))
  return at < 0 ? undefined : args[at + 1]
}

/** The script that starts a stand-in names its version: the shell tells it there, many times sooner than Node could. */
export const versionHere = () => /\d+\.\d+\.\d+/.exec(readFileSync(process.argv[1], 'utf8'))[0]

export const dim = (text) => `\x1b[2m${text}\x1b[22m`

const inThreeHours = () => {
  const at = new Date(Date.now() + 3 * 3_600_000)
  return at.toLocaleTimeString('en-US', { hour: 'numeric', minute: '2-digit' }).replace(/\s/, ' ')
}

export const fail = (text) => {
  process.stderr.write(`${text}\n`)
  process.exit(1)
}

/** Takes its time until the program draws. What is typed meanwhile waits in the terminal, or is lost when it `losesKeys`. */
export async function startUp({ losesKeys = false } = {}) {
  const { stdin } = process
  const lose = () => {}
  if (losesKeys && stdin.isTTY) stdin.setRawMode(true).on('data', lose)
  await sleep(START_MS)
  stdin.off('data', lose)
}

/**
 * Runs one program on the terminal. `program` draws its rows (`box`, `question`, `echo`, `reply`) and is told what
 * happens (`started`, `tool`, `asked`, `answered`, `failed`, `ending`, `finished`, `interrupted`, `renamed`, `closing`).
 * `stopsAtSecondEsc`: the first one only asks for it. `refusalStops`: a refused question ends the turn.
 * `takesPromptBack`: a turn that is stopped before it did anything leaves its prompt in the box, and no mark.
 * `ownPrompt`: what it begins a turn for when no prompt waits.
 * `putsAside`: Ctrl+S takes the draft out of the box until the next prompt.
 * `isDeaf`: what is typed now into its box is lost.
 * `questions`: further words that make it ask, each with the rows of its question.
 */
export function runAgent(program, log) {
  const { stdin, stdout } = process
  if (!stdin.isTTY) fail('stdin is not a terminal')

  const history = []
  const queue = []
  let draft = ''
  let aside = ''
  let pasting = false
  let carried = ''
  let turn
  let question
  let lastPrompt = ''
  let failuresLeft = 0
  let stopping = false

  const print = (...rows) => {
    history.push(...rows)
    paint()
  }
  const paint = () => {
    const width = stdout.columns || 80
    const live = question
      ? question.rows(width)
      : program.box(draft, { working: Boolean(turn), width, queue, stopping, aside })
    const rows = [...history, ...live].flatMap((row) => row.split('\n'))
    stdout.write(`\x1b[?25l\x1b[H\x1b[2J${rows.slice(-(stdout.rows || 24)).join('\r\n')}`)
  }

  /** Shows the rows in place of the input box until a key chooses: true for the first choice, false for the last. */
  const choose = (rows, signal) =>
    new Promise((resolve, reject) => {
      question = { rows, resolve }
      signal?.addEventListener('abort', () => reject(signal.reason), { once: true })
      paint()
    }).finally(() => {
      question = undefined
      paint()
    })

  const ask = async (text, state, rows = program.question, word = 'спроси') => {
    state.acted = true
    await program.asked(text, word)
    const allowed = await choose((width) => rows(text, width), state.signal)
    if (!allowed && program.refusalStops) turn.abort()
    const seconds = allowed ? Number(/sleep (\d+)/.exec(text)?.[1] ?? 0) : 0
    await sleep(seconds * 1000, undefined, { signal: state.signal })
    await program.answered(allowed, text, word)
    paint()
  }

  /** What a prompt can ask of its turn; anything else is answered. */
  const steps = {
    __proto__: null,
    думай: (seconds, { signal }) => sleep(Number(seconds || 1) * 1000, undefined, { signal }),
    спроси: (text, state) => ask(text || 'npm test', state),
    инструмент(text, state) {
      state.acted = true
      return program.tool(text || 'ls')
    },
    назови: (title) => program.renamed(title),
    ответь(text, state) {
      state.answer = text
    },
    упади(times) {
      failuresLeft = Number(times || 1)
    },
    лимит(text, state) {
      state.limit = text || inThreeHours()
    },
    выйди: (code) => close(Number(code || 0)),
  }

  for (const [word, rows] of Object.entries(program.questions ?? {}))
    steps[word] = (text, state) => ask(text, state, rows, word)

  async function perform(prompt) {
    const echoAt = history.length
    lastPrompt = prompt
    const current = new AbortController()
    turn = current
    stopping = false
    const state = { signal: current.signal, answer: `Готово: ${prompt.split('\n')[0]}`, limit: undefined }
    print(...program.echo(prompt))
    try {
      await program.started(prompt)
      for (const part of prompt.split(';')) {
        const [verb, ...rest] = part.trim().split(/\s+/)
        await steps[verb.toLowerCase()]?.(rest.join(' '), state)
      }
      await sleep(TURN_MS, undefined, { signal: current.signal })
      if (failuresLeft > 0) {
        failuresLeft--
        print(...(await program.failed('network')))
      } else if (state.limit) {
        print(...(await program.failed('limit', state.limit)))
      } else {
        print(...program.reply(state.answer))
        await program.ending?.(state.answer)
        // the working line goes first, as it does on the real screens
        turn = undefined
        paint()
        await program.finished(state.answer, prompt)
        log.note('finished', { answer: state.answer })
      }
    } catch (error) {
      if (!state.signal.aborted) throw error
      if (program.takesPromptBack && !state.acted && !draft && queue.length === 0) {
        history.length = echoAt
        draft = prompt
      } else print(...(await program.interrupted()))
    }
    // The next prompt may come while the hooks of this turn run.
    if (turn && turn !== current) return
    turn = undefined
    paint()
    await goOn()
  }

  /** Takes the next prompt that waits, or one of the program's own. */
  async function goOn() {
    const prompt = turn ? undefined : (queue.shift() ?? program.ownPrompt?.())
    if (prompt) await perform(prompt)
  }

  async function submit() {
    const text = draft.trim()
    draft = ''
    if (text) [draft, aside] = [aside, '']
    paint()
    if (!text) return
    if (text.startsWith('/')) {
      const [name, ...rest] = text.split(/\s+/)
      if (name === '/exit' || name === '/quit') return close(0)
      const rows = await program.commands[name]?.(rest.join(' '))
      print(...(rows ?? [`  ${text}`]))
      return goOn()
    }
    if (turn) queue.push(text)
    else await perform(text)
  }

  function press(key, glued) {
    if (key === '\x1b[200~' || key === '\x1b[201~') {
      pasting = key === '\x1b[200~'
    } else if (pasting) {
      draft += key === '\r' ? '\n' : key
    } else if (question) {
      if (key === '\x1b[A' || key === '\x1b[B') question.moved = true
      if (key === '\r') question.resolve(!question.moved)
      if (['1', '2', 'y'].includes(key)) question.resolve(true)
      if (['\x1b', '3', 'n'].includes(key)) question.resolve(false)
    } else if (key === '\r' && !glued) {
      submit().catch((error) => close(1, error))
    } else if (key === '\r' || key === '\n' || key === '\x1b\r') {
      draft += '\n' // an Enter in one piece with a paste is part of the text
    } else if (key === '\x03') {
      if (!turn && !draft) close(0)
      turn?.abort()
      draft = ''
    } else if (key === '\x1b') {
      if (stopping || !program.stopsAtSecondEsc) turn?.abort()
      stopping = Boolean(turn)
    } else if (key === '\x1b[A') {
      draft ||= lastPrompt
    } else if (key === '\x7f') {
      draft = draft.slice(0, -1)
    } else if (key === '\x15') {
      draft = ''
    } else if (key === '\x13' && program.putsAside) {
      ;[draft, aside] = draft ? ['', draft] : [aside, '']
    } else if (key >= ' ' && !key.startsWith('\x1b')) {
      draft += key
    }
  }

  async function close(code, error) {
    await program.closing()
    stdout.write('\x1b[?2004l\x1b[?25h\r\n')
    stdin.setRawMode(false)
    if (error) process.stderr.write(`${error.stack}\n`)
    process.exit(code)
  }

  stdin.setRawMode(true)
  stdin.setEncoding('utf8')
  stdin.on('data', (data) => {
    const typed = data.replace(VERSION_REPLY, '')
    if (typed) log.input(typed)
    if (!question && program.isDeaf?.()) return
    const text = carried + typed
    // a paste's end mark may arrive in two pieces
    carried = text.match(UNFINISHED_KEY)?.[0] ?? ''
    let glued = false
    for (const [key] of text.slice(0, text.length - carried.length).matchAll(KEYS)) {
      press(key, glued)
      if (key === '\x1b[201~') glued = true
    }
    paint()
  })
  stdin.on('end', () => close(0))
  for (const signal of ['SIGHUP', 'SIGTERM']) process.on(signal, () => close(0))
  stdout.on('resize', paint)
  setInterval(() => turn && paint(), SPINNER_MS).unref()
  stdout.write('\x1b[?2004h')
  paint()
  return { print, paint, choose, close, goOn }
}
