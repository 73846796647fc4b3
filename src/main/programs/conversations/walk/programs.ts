// The agent programs as far as their session files go: each writes what the real one does, and tells by its own rules what
// its session holds.

import { randomUUID } from 'node:crypto'
import { appendFileSync, mkdirSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { isDeepStrictEqual } from 'node:util'
import { HANDOFF_MARKER } from '#shared/programs/canon'
import { newOpencodeSessionId, opencodeId, opencodeStamp } from '#shared/programs/harness'

// biome-ignore lint/suspicious/noExplicitAny: records of every shape
type Json = any

/**
 * One thing that happened in a turn. Everything but a summary has a word of its own, by which it is known again. `open`: a
 * call that has no result yet; `stopped`: one that the user ended; `waiting`: a prompt that was typed meanwhile, until it is
 * `taken`.
 */
export interface Step {
  kind:
    | 'prompt'
    | 'picture'
    | 'paste'
    | 'added'
    | 'answer'
    | 'thought'
    | 'calls'
    | 'open'
    | 'stopped'
    | 'waiting'
    | 'taken'
  words: string[]
}

export interface Program {
  /** Goes on with the session, or begins one; answers its id. */
  work(steps: readonly Step[], sessionId?: string): string
  /** the words that the session holds, in their order */
  held(sessionId: string): string[]
  /** Goes back to before the prompt with this word. False when the program can't. */
  goBack?(sessionId: string, word: string): boolean
  /** Its session tells at once that the user went back, not only with his next prompt. */
  tellsAtOnce?: true
  /** Puts a summary in the place of the history, but for the `kept` last records where the program can leave some. */
  compact?(sessionId: string, kept: number): void
  /** The same for all from the prompt with this word on: what comes before is left. */
  compactFrom?(sessionId: string, word: string): void
  lose(sessionId: string): void
}

const WORD = /#\w+#/g
const DOT = Buffer.from('R0lGODlhAQABAIAAAExpcf8AACH5BAUAAAAALAAAAAABAAEAAAICTAEAOw==', 'base64')
const wordsIn = (text: string): string[] => text.match(WORD) ?? []
/** What a command has printed: now and then a whole log. */
const printed = (word = ''): string => (word.startsWith('#log') ? `${word} ${'строка\n'.repeat(6000)}` : word)
/** One pixel, with the word after the picture's end. */
const picture = (word: string): string => Buffer.concat([DOT, Buffer.from(word)]).toString('base64')
/** A hand-off text quotes the conversation. */
const says = (record: Json, word: string): boolean => {
  const json = JSON.stringify(record)
  return json.includes(word) && !json.includes(HANDOFF_MARKER)
}
const inPicture = (url = ''): string[] => wordsIn(Buffer.from(url.split(',').at(-1) ?? '', 'base64').toString())
const now = () => new Date().toISOString()
const SUMMARY = 'This session is being continued from a previous conversation that ran out of context.'

const linesOf = (path: string): Json[] =>
  readFileSync(path, 'utf8')
    .split('\n')
    .filter(Boolean)
    .map((line) => JSON.parse(line))

function append(path: string, records: readonly object[]) {
  mkdirSync(dirname(path), { recursive: true })
  appendFileSync(path, records.map((record) => `${JSON.stringify(record)}\n`).join(''))
}

const filesIn = (folder: string): string[] => {
  try {
    return readdirSync(folder, { recursive: true, encoding: 'utf8' }).map((file) => join(folder, file))
  } catch {
    return []
  }
}

export function claudeCode(home: string, cwd: string): Program {
  const folder = join(home, 'projects', cwd.replace(/[^A-Za-z0-9]/g, '-'))
  const fileOf = (id: string) => join(folder, `${id}.jsonl`)
  /** Where each session goes on from whose user has just gone back. */
  const backAt = new Map<string, string | null>()
  const leafOf = (id: string): string | null =>
    linesOf(fileOf(id)).findLast(({ uuid, isSidechain }) => uuid && !isSidechain)?.uuid ?? null

  const promptWith = (sessionId: string, word: string) =>
    linesOf(fileOf(sessionId)).findLast(
      ({ type, message, toolUseResult }) => type === 'user' && !toolUseResult && says(message, word),
    )

  function writer(sessionId: string, first: boolean) {
    let parentUuid = first ? null : backAt.has(sessionId) ? (backAt.get(sessionId) ?? null) : leafOf(sessionId)
    backAt.delete(sessionId)
    const place = { isSidechain: false, userType: 'external', entrypoint: 'cli', cwd, sessionId, version: '2.1.358' }
    const records: object[] = []
    const chained = (record: Json, parent = parentUuid) => {
      const { uuid = randomUUID() } = record
      records.push({ parentUuid: parent, ...place, timestamp: now(), ...record, uuid })
      parentUuid = uuid
      return uuid
    }
    const user = (content: unknown, more = {}) => chained({ type: 'user', message: { role: 'user', content }, ...more })
    const assistant = (id: string, block: object, parent?: string | null) =>
      chained({ type: 'assistant', message: { id, role: 'assistant', model: 'opus', content: [block] } }, parent)
    return { records, chained, user, assistant, leaf: () => parentUuid }
  }

  const result = (tool_use_id: string, word: string) => [
    { type: 'tool_result', tool_use_id, content: `вывод ${printed(word)}` },
  ]

  return {
    work(steps, before) {
      const sessionId = before ?? randomUUID()
      const { records, chained, user, assistant, leaf } = writer(sessionId, !before)
      records.push(
        { type: 'mode', mode: 'normal', sessionId },
        { type: 'permission-mode', permissionMode: 'auto', sessionId },
      )
      for (const { kind, words } of steps) {
        const [word = ''] = words
        const id = `msg_${randomUUID()}`
        if (kind === 'prompt') {
          user(`сделай ${word}`, { origin: { kind: 'human' } })
          chained({ type: 'attachment', attachment: { type: 'date', date: now() } })
          records.push({ type: 'api-request-blob', message: { role: 'user', content: `сделай ${word}` } })
        } else if (kind === 'paste') {
          user(`разбери\n<pasted_content id="1">\n${word}\nстрока\n</pasted_content id="1">`)
        } else if (kind === 'picture') {
          const source = { type: 'base64', media_type: 'image/png', data: picture(word) }
          user([
            { type: 'text', text: '[Image #1] что тут' },
            { type: 'image', source },
          ])
          user([{ type: 'text', text: '[Image: source: /a.png]' }], { isMeta: true })
        } else if (kind === 'added' || kind === 'waiting' || kind === 'taken') {
          const prompt = `учти и ${word}`
          const queue = { type: 'queue-operation', sessionId, timestamp: now() }
          if (kind !== 'taken') records.push({ ...queue, operation: 'enqueue', content: prompt })
          if (kind === 'waiting') continue
          const origin = { kind: 'human' }
          chained({ type: 'attachment', attachment: { type: 'queued_command', prompt, commandMode: 'prompt', origin } })
          records.push({ ...queue, operation: 'remove', content: prompt, reason: 'absorbed_mid_turn' })
        } else if (kind === 'open') {
          assistant(id, { type: 'tool_use', id: `toolu_${randomUUID()}`, name: 'Bash', input: { command: word } })
        } else if (kind === 'stopped') {
          const toolId = `toolu_${randomUUID()}`
          assistant(id, { type: 'tool_use', id: toolId, name: 'Bash', input: { command: word } })
          const content = "The user doesn't want to proceed with this tool use."
          user([{ type: 'tool_result', tool_use_id: toolId, content, is_error: true }])
          user([{ type: 'text', text: '[Request interrupted by user for tool use]' }])
        } else if (kind === 'thought') {
          assistant(id, { type: 'thinking', thinking: '', signature: 'sig' })
        } else if (kind === 'answer') {
          assistant(id, { type: 'text', text: `готово ${word}` })
          chained({ type: 'system', subtype: 'turn_duration', durationMs: 5 })
        } else {
          // Calls that run side by side: each result hangs on its own call.
          const calls = words.filter((_, at) => at % 2 === 0)
          const parts = calls.map((call) => {
            const toolId = `toolu_${randomUUID().replaceAll('-', '')}`
            return {
              toolId,
              uuid: assistant(id, { type: 'tool_use', id: toolId, name: 'Bash', input: { command: call } }),
            }
          })
          for (const [at, { toolId, uuid }] of parts.entries()) {
            chained({ type: 'user', message: { role: 'user', content: result(toolId, words[2 * at + 1] ?? '') } }, uuid)
          }
        }
      }
      records.push({ type: 'last-prompt', lastPrompt: '…', leafUuid: leaf(), sessionId })
      append(fileOf(sessionId), records)
      return sessionId
    },
    held(sessionId) {
      const records = linesOf(fileOf(sessionId))
      const byId = new Map(records.flatMap((record) => (record.uuid ? [[record.uuid, record]] : [])))
      const chain = new Set<Json>()
      for (
        let at = byId.get(leafOf(sessionId));
        at && !chain.has(at);
        at = byId.get(
          at.parentUuid ?? at.summarised ?? at.compactMetadata?.preservedMessages?.uuids.at(-1) ?? at.logicalParentUuid,
        )
      )
        chain.add(at)
      const answers = new Set([...chain].flatMap(({ type, message }) => (type === 'assistant' && message.id) || []))
      const isPart = (record: Json) => record.type === 'assistant' && answers.has(record.message.id)
      const blocksOf = ({ message }: Json): Json[] => (Array.isArray(message?.content) ? message.content : [])
      const calls = new Set(
        records
          .filter((record) => chain.has(record) || isPart(record))
          .flatMap((record) => blocksOf(record).flatMap(({ type, id }) => (type === 'tool_use' ? id : []))),
      )
      const belongs = (record: Json) =>
        chain.has(record) || isPart(record) || blocksOf(record).some((block) => calls.has(block.tool_use_id))
      /** The calls of the last answer: Claude Code takes results only for these. */
      const open = new Set<string>()
      let answerId: string | undefined
      const isDropped = ({ type, message }: Json): boolean => {
        if (type === 'assistant') {
          if (!message.id || message.id !== answerId) open.clear()
          answerId = message.id
        }
        for (const { type, id } of blocksOf({ message })) if (type === 'tool_use') open.add(id)
        return blocksOf({ message }).some(({ type, tool_use_id }) => type === 'tool_result' && !open.has(tool_use_id))
      }
      return records.filter(belongs).flatMap((record) => {
        const { type, message, attachment, isMeta } = record
        if (isDropped(record)) return []
        if (isMeta || (type !== 'user' && type !== 'assistant' && attachment?.type !== 'queued_command')) return []
        const text = JSON.stringify(message ?? attachment)
        if (text.includes(HANDOFF_MARKER)) return []
        return [...wordsIn(text), ...blocksOf(record).flatMap(({ source }) => inPicture(source?.data))]
      })
    },
    goBack(sessionId, word) {
      const prompt = promptWith(sessionId, word)
      if (!prompt) return false
      backAt.set(sessionId, prompt.parentUuid)
      return true
    },
    compactFrom(sessionId, word) {
      const { records, chained, user, leaf } = writer(sessionId, false)
      const byId = new Map(linesOf(fileOf(sessionId)).map((record) => [record.uuid, record]))
      const last = promptWith(sessionId, word)?.parentUuid
      if (!last) return
      const uuids: string[] = []
      for (let at = last; at; at = byId.get(at).parentUuid) uuids.unshift(at)
      const uuid = randomUUID()
      const compactMetadata = { preservedMessages: { anchorUuid: uuid, uuids } }
      const more = { uuid, subtype: 'compact_boundary', logicalParentUuid: last, compactMetadata }
      // The real one doesn't name the end of what it has summarised.
      chained({ type: 'system', ...more, summarised: leaf() }, null)
      user(`${SUMMARY} Говорили о разном: ${uuid}.`, { isCompactSummary: true })
      append(fileOf(sessionId), records)
    },
    compact(sessionId, kept) {
      const { records, chained, user, leaf } = writer(sessionId, false)
      const byId = new Map(linesOf(fileOf(sessionId)).map((record) => [record.uuid, record]))
      const uuids: string[] = []
      let before = leaf()
      // What is left begins with a prompt.
      const isWhole = () => kept === 0 || (uuids.length >= kept && byId.get(uuids[0])?.origin)
      for (; before && !isWhole(); before = byId.get(before).parentUuid) uuids.unshift(before)
      const [boundary, summary] = [randomUUID(), randomUUID()]
      const compactMetadata = { ...(before && kept > 0 && { preservedMessages: { anchorUuid: summary, uuids } }) }
      const more = { uuid: boundary, subtype: 'compact_boundary', logicalParentUuid: before ?? leaf(), compactMetadata }
      chained({ type: 'system', ...more }, null)
      user(`${SUMMARY} Говорили о разном: ${boundary}.`, { uuid: summary, isCompactSummary: true })
      user('<command-name>/compact</command-name>')
      append(fileOf(sessionId), records)
    },
    lose: (sessionId) => rmSync(fileOf(sessionId)),
  }
}

export function codexCli(home: string, cwd: string): Program {
  const filesOf = (id: string) =>
    filesIn(join(home, 'sessions'))
      .filter((file) => basename(file).includes(id))
      .sort((a, b) => (basename(a) < basename(b) ? -1 : 1))
  const at = () => now().slice(0, 19).replaceAll(':', '-')
  let made = 0

  /** The lines of a session without those that were taken back. */
  function history(files: readonly string[]): Json[] {
    const lines: Json[] = []
    for (const file of files) {
      const own = linesOf(file)
      const base = own[0]?.payload?.history_base
      if (base) lines.splice(0, lines.length, ...lines.filter(({ ordinal }) => ordinal < base.end_ordinal_exclusive))
      lines.push(...own)
    }
    return lines
  }

  function writer(sessionId: string) {
    const path = filesOf(sessionId).at(-1)
    const last = path ? linesOf(path).at(-1) : undefined
    const paginated = !path || last?.ordinal !== undefined
    let ordinal = last?.ordinal ?? -1
    const lines: object[] = []
    const line = (type: string, payload: object, more = {}) =>
      lines.push({ timestamp: now(), ...(paginated && { ordinal: ++ordinal }), type, payload, ...more })
    const item = (payload: object, more = {}) => line('response_item', { id: `item_${randomUUID()}`, ...payload }, more)
    const said = (role: string, ...content: object[]) => item({ type: 'message', role, content })
    return {
      lines,
      line,
      item,
      said,
      path: path ?? join(home, 'sessions/2026/12/29', `rollout-${at()}-${sessionId}.jsonl`),
    }
  }
  const text = (words: string) => ({ type: 'input_text', text: words })

  return {
    work(steps, before) {
      const sessionId = before ?? `01a2c109-3ca2-7360-8abc-${(++made).toString(16).padStart(12, '0')}`
      const { lines, line, item, said, path } = writer(sessionId)
      if (!before) {
        line('session_meta', { id: sessionId, cwd, source: 'cli', model_provider: 'openai', history_mode: 'paginated' })
        said('developer', text('<permissions instructions>'))
        said('user', text('<environment_context>linux</environment_context>'))
      }
      line('event_msg', { type: 'task_started' })
      line('turn_context', { model: 'gpt-6-sol' })
      for (const { kind, words } of steps) {
        const [word = ''] = words
        if (kind === 'prompt' || kind === 'paste' || kind === 'added') {
          said('user', text(`сделай ${word}`))
          line('event_msg', { type: 'item_completed', item: { type: 'UserMessage', content: [{ text: word }] } })
        } else if (kind === 'picture') {
          said('user', text('что тут'), { type: 'input_image', image_url: `data:image/png;base64,${picture(word)}` })
        } else if (kind === 'thought') {
          item({ type: 'reasoning', summary: [], encrypted_content: 'secret' })
        } else if (kind === 'answer') {
          said('assistant', { type: 'output_text', text: `готово ${word}` })
        } else if (kind === 'open') {
          item({ type: 'custom_tool_call', call_id: `call_${randomUUID()}`, name: 'exec', input: `run ${word}` })
        } else if (kind === 'stopped') {
          const call_id = `call_${randomUUID()}`
          item({ type: 'custom_tool_call', call_id, name: 'exec', input: `run ${word}` })
          item({ type: 'custom_tool_call_output', call_id, output: 'aborted by user after 2.6s' })
          said('developer', text('<turn_aborted>\nThe previous turn was interrupted on purpose.\n</turn_aborted>'))
        } else {
          const ids = words.filter((_, at) => at % 2 === 0).map(() => `call_${randomUUID()}`)
          for (const [at, call_id] of ids.entries())
            item({ type: 'custom_tool_call', call_id, name: 'exec', input: `run ${words[2 * at]}` })
          for (const [at, call_id] of ids.entries()) {
            const output = [text('Output:\n'), text(printed(words[2 * at + 1]))]
            item({ type: 'custom_tool_call_output', call_id, output })
          }
        }
      }
      line('event_msg', { type: 'task_complete' })
      append(path, lines)
      return sessionId
    },
    held: (sessionId) =>
      history(filesOf(sessionId)).flatMap(({ type, payload, metadata }) => {
        const json = JSON.stringify(payload)
        if (type !== 'response_item' || metadata?.compaction_output || json.includes(HANDOFF_MARKER)) return []
        const images = Array.isArray(payload.content)
          ? payload.content.flatMap((part: Json) => inPicture(part.image_url))
          : []
        return [...wordsIn(json), ...images]
      }),
    goBack(sessionId, word) {
      const files = filesOf(sessionId)
      const prompt = history(files).findLast(({ payload }) => payload.role === 'user' && says(payload, word))
      if (prompt?.ordinal === undefined) return false
      // It names the file in which the prompt stands by that one's own id, the last in its name.
      const file = files.findLast((path) => linesOf(path).some((line) => isDeepStrictEqual(line, prompt)))
      const base = {
        thread_id: basename(file ?? '', '.jsonl').slice(-sessionId.length),
        end_ordinal_exclusive: prompt.ordinal,
      }
      const meta = {
        id: sessionId,
        cwd,
        source: 'cli',
        history_mode: 'paginated',
        history_base: base,
        model_provider: 'openai',
      }
      const path = join(home, 'sessions/2026/12/29', `rollout-${at()}-${sessionId}_${randomUUID()}.jsonl`)
      append(path, [{ timestamp: now(), ordinal: prompt.ordinal, type: 'session_meta', payload: meta }])
      return true
    },
    tellsAtOnce: true,
    compact(sessionId) {
      const { lines, line, item, path } = writer(sessionId)
      const content = [{ type: 'output_text', text: 'Говорили о разном.' }]
      item({ type: 'message', role: 'assistant', content }, { metadata: { compaction_output: true } })
      line('compacted', { message: 'Another language model started', replacement_history: [] })
      append(path, lines)
    },
    lose: (sessionId) => {
      for (const file of filesOf(sessionId)) rmSync(file)
    },
  }
}

/** `run` stands for the program's subcommands. */
export function openCode(major: 1 | 2, cwd: string) {
  const sessions = new Map<string, { info: Json; messages: Json[] }>()
  let made = 0
  /** Two messages have never the same time: their order goes by it. */
  let clock = 0
  const id = (prefix: string) => opencodeId(prefix, opencodeStamp(Date.now(), ++made % 4000), Buffer.from(randomUUID()))

  const ordered = (messages: Json[]) =>
    messages.toSorted((a, b) => a.info.time.created - b.info.time.created || (a.info.id < b.info.id ? -1 : 1))

  const listOf = (sessionId = ''): Json[] => {
    const messages = sessions.get(sessionId)?.messages ?? []
    return major === 1 ? ordered(messages) : messages
  }
  /** Without those that the user has taken back. */
  function shown(sessionId: string): Json[] {
    const { revert } = sessions.get(sessionId)?.info ?? {}
    const messages = listOf(sessionId)
    const at = messages.findIndex((message) => (message.info ?? message).id === revert?.messageID)
    return at < 0 ? messages : messages.slice(0, at)
  }
  /** Only the next prompt removes what was taken back, and whatever came into the session behind that. */
  function removeTakenBack(sessionId: string) {
    const session = sessions.get(sessionId)
    if (!session?.info.revert) return
    session.messages = shown(sessionId)
    session.info = { ...session.info, revert: undefined }
  }

  function importDocument({ info, messages }: Json): string {
    const before = sessions.get(info.id)
    if (major === 2 && before) return ''
    const known = new Set(before?.messages.map((message) => message.info.id))
    const fresh = messages.filter((message: Json) => !known.has(message.info?.id))
    const { directory } = info
    const held = before ? { ...before.info, directory } : info
    sessions.set(info.id, { info: held, messages: [...(before?.messages ?? []), ...fresh] })
    return info.id
  }
  function exported(sessionId = '') {
    const session = sessions.get(sessionId)
    return session && JSON.stringify({ ...session, messages: listOf(sessionId) })
  }

  function message(role: 'user' | 'assistant', parts: Json[]): Json {
    clock = Math.max(clock + 1, Date.now())
    const time = { created: clock }
    if (major === 1) {
      const after = [
        { type: 'step-finish', reason: 'stop' },
        { type: 'patch', hash: 'a', files: ['/a.ts'] },
      ]
      const marked = role === 'user' ? parts : [{ type: 'step-start' }, ...parts, ...after]
      return { info: { id: id('msg'), role, time }, parts: marked }
    }
    if (role === 'assistant') return { id: id('msg'), type: role, time, content: parts }
    const text = parts.find(({ type }) => type === 'text')?.text ?? ''
    return { id: id('msg'), type: role, time, text, files: parts.filter(({ type }) => type !== 'text'), agents: [] }
  }
  const tool = (command: string, output: string) => ({
    type: 'tool',
    ...(major === 1 ? { callID: id('call'), tool: 'bash' } : { id: id('call'), name: 'shell' }),
    state: {
      status: 'completed',
      input: { command },
      ...(major === 1 ? { output } : { content: [{ type: 'text', text: output }] }),
    },
  })
  const running = (command: string) => ({ ...tool(command, ''), state: { status: 'running', input: { command } } })
  const aborted = (command: string) => {
    if (major === 1)
      return tool(command, '(no output)\n\n<shell_metadata>\nUser aborted the command\n</shell_metadata>')
    const error = { type: 'aborted', message: 'Tool execution interrupted' }
    return { ...tool(command, ''), state: { status: 'error', input: { command }, error } }
  }
  const image = (word: string) =>
    major === 1
      ? { type: 'file', mime: 'image/png', filename: 'a.png', url: `data:image/png;base64,${picture(word)}` }
      : { data: picture(word), mime: 'image/png', name: 'a.png', source: { type: 'uri', uri: 'file:///a.png' } }

  const program: Program = {
    work(steps, before) {
      const sessionId = before ?? newOpencodeSessionId(Date.now(), ++made % 4000)
      const session = sessions.get(sessionId) ?? {
        info: { id: sessionId, directory: cwd, location: { directory: cwd }, title: 'Беседа', time: {} },
        messages: [],
      }
      sessions.set(sessionId, session)
      removeTakenBack(sessionId)
      const add = (role: 'user' | 'assistant', ...parts: Json[]) => session.messages.push(message(role, parts))
      for (const { kind, words } of steps) {
        const [word = ''] = words
        if (kind === 'picture') add('user', { type: 'text', text: 'что тут' }, image(word))
        else if (kind === 'thought') add('assistant', { type: 'reasoning', text: 'хм' })
        else if (kind === 'answer') add('assistant', { type: 'text', text: `готово ${word}` })
        else if (kind === 'open') add('assistant', running(word))
        else if (kind === 'stopped') add('assistant', aborted(word))
        else if (kind === 'calls') {
          for (let call = 0; call < words.length; call += 2)
            add('assistant', tool(words[call] ?? '', printed(words[call + 1])))
        } else add('user', { type: 'text', text: `сделай ${word}` })
      }
      return sessionId
    },
    held: (sessionId) =>
      shown(sessionId).flatMap((entry) => {
        const json = JSON.stringify(entry)
        if (json.includes(HANDOFF_MARKER)) return []
        const files: Json[] = entry.files ?? entry.parts ?? []
        return [...wordsIn(json), ...files.flatMap(({ url, data }) => inPicture(url ?? data))]
      }),
    compact(sessionId) {
      removeTakenBack(sessionId)
      const messages = sessions.get(sessionId)?.messages
      if (major === 2) messages?.push({ id: id('msg'), type: 'compaction', summary: 'Говорили о разном.' })
      else messages?.push(message('user', [{ type: 'compaction', auto: true }]))
      messages?.push(message('assistant', [{ type: 'text', text: 'Говорили о разном.' }]))
    },
    goBack(sessionId, word) {
      const session = sessions.get(sessionId)
      const prompt = shown(sessionId).findLast((entry) => says(entry, word))
      if (!session || !prompt) return false
      session.info = { ...session.info, revert: { messageID: (prompt.info ?? prompt).id } }
      return true
    },
    tellsAtOnce: true,
    lose: (sessionId) => void sessions.delete(sessionId),
  }

  function answer(words: readonly string[]): string | undefined {
    const subcommand = words.filter((word) => !word.startsWith('-') && word !== 'session')
    const last = words.at(-1) ?? ''
    if (subcommand[0] === 'import') return importDocument(JSON.parse(readFileSync(last, 'utf8')))
    if (subcommand[0] === 'export') return exported(last)
    return subcommand[0] === 'models' ? '' : '{}'
  }
  return {
    program,
    async run(v1Words: readonly string[], v2Words: readonly string[]) {
      const stdout = answer(major === 1 ? v1Words : v2Words)
      return { code: stdout === undefined ? 1 : 0, stdout: Buffer.from(stdout ?? ''), stderr: '' }
    },
  }
}
