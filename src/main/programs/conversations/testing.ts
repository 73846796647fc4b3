// Session files as the agent programs write them.
import { randomUUID } from 'node:crypto'
import { appendFileSync, mkdirSync, readFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

const jsonLines = (records: readonly object[]): string =>
  records.map((record) => `${JSON.stringify(record)}\n`).join('')

// biome-ignore lint/suspicious/noExplicitAny: tests look into records of every shape
export const readRecords = (path: string): any[] =>
  readFileSync(path, 'utf8')
    .split('\n')
    .filter(Boolean)
    .map((line) => JSON.parse(line))

export const appendRecords = (path: string, ...records: object[]): void => appendFileSync(path, jsonLines(records))

type ClaudeRecord = { type: 'user' | 'assistant'; content: unknown; [field: string]: unknown }

export const claudeTurn = (question: string, answer: string): ClaudeRecord[] => [
  { type: 'user', content: question },
  { type: 'assistant', content: [{ type: 'text', text: answer }] },
]

/** A call of the shell and its result, which Claude Code stores twice. */
export function claudeTool(command: string, output: string): ClaudeRecord[] {
  const id = `toolu_${randomUUID().slice(0, 18)}`
  return [
    { type: 'assistant', content: [{ type: 'tool_use', id, name: 'Bash', input: { command } }] },
    {
      type: 'user',
      content: [{ type: 'tool_result', tool_use_id: id, content: output }],
      toolUseResult: { stdout: output, stderr: '', interrupted: false },
    },
  ]
}

/** A transcript of Claude Code below `home`; it need not exist yet. */
export function claudeTranscript(home: string, cwd: string, sessionId: string = randomUUID()) {
  const path = join(home, 'projects', cwd.replace(/[^A-Za-z0-9]/g, '-'), `${sessionId}.jsonl`)
  mkdirSync(dirname(path), { recursive: true })
  appendFileSync(path, '')
  const transcript = {
    path,
    sessionId,
    /** Goes on after the record `parentUuid`; null begins a chain. Answers the last record's id. */
    addAfter(parentUuid: string | null, records: readonly ClaudeRecord[]): string | null {
      let last = parentUuid
      const chained = records.map(({ content, ...fields }) => {
        const [parentUuid, uuid] = [last, randomUUID()]
        last = uuid
        const message = {
          role: fields.type,
          content,
          ...(fields.type === 'assistant' && { id: `msg_${uuid}`, model: 'claude-test' }),
        }
        const place = { cwd, sessionId, version: '2.1.358', entrypoint: 'cli', isSidechain: false }
        return { parentUuid, uuid, timestamp: new Date().toISOString(), ...place, message, ...fields }
      })
      appendFileSync(path, jsonLines(chained))
      return last
    },
    add: (...records: ClaudeRecord[]) =>
      transcript.addAfter(readRecords(path).findLast(({ message }) => message)?.uuid ?? null, records),
  }
  return transcript
}

export function addCodexTurn(path: string, question: string, answer: string): void {
  const said = (role: string, type: string, text: string) => ({
    timestamp: new Date().toISOString(),
    type: 'response_item',
    payload: { type: 'message', role, content: [{ type, text }] },
  })
  appendRecords(path, said('user', 'input_text', question), said('assistant', 'output_text', answer))
}

/** The texts that a transcript or a rollout would send to the model, in order. */
export const spokenTexts = (path: string): string[] =>
  readRecords(path).flatMap(({ type, message, payload }) => {
    const content = (type === 'response_item' ? payload : message)?.content ?? []
    return typeof content === 'string' ? content : content.flatMap(({ text }: { text?: string }) => text ?? [])
  })
