// What the first bytes of a session's file tell of it. Its first line never changes, so a good head is read once.

import { stat } from 'node:fs/promises'
import { idOrNothing, objectOrEmpty, parsedOrNothing, textOrEmpty } from '#shared/base'
import { isTaskWorktree } from '#shared/project/git'
import { mapLimit, readRange } from '../scan.ts'
import { contentTexts, parseMeta, promptTitle, sourceOf } from './format.ts'
import { codexHome, HEAD_BYTES, HEAD_BYTES_MAX, rolloutFiles } from './rollouts.ts'

const TITLE_SEARCH_BYTES = 524_288
const WARM_CONCURRENCY = 8

export interface CodexHead {
  id: string
  path: string
  cwd?: string
  gitBranch?: string
  /** a run without a human, or a sub-agent */
  background: boolean
  /** the first prompt */
  title?: string
  /** how many bytes were searched for it */
  searched: number
}

/** For a file without a head, the size at which it had none. */
export const heads = new Map<string, CodexHead | { bad: number }>()

function promptIn(line: string): string {
  const { type, payload } = objectOrEmpty(parsedOrNothing(line))
  const item = objectOrEmpty(payload)
  if (type === 'event_msg' && item.type === 'user_message') return textOrEmpty(item.message)
  const byUser = type === 'response_item' && item.type === 'message' && item.role === 'user'
  return byUser ? contentTexts(item.content).join(' ') : ''
}

function extractTitle(text: string): string | undefined {
  for (const line of text.split('\n')) {
    const title = line.includes('"user') && promptTitle(promptIn(line))
    if (title) return title
  }
  return undefined
}

async function readCodexHead(path: string, size: number): Promise<CodexHead | undefined> {
  let searched = Math.min(size, HEAD_BYTES)
  let text = await readRange(path, 0, searched)
  if (!text.includes('\n') && size > searched) {
    searched = Math.min(size, HEAD_BYTES_MAX)
    text = await readRange(path, 0, searched)
  }
  const meta = parseMeta(text)
  const id = idOrNothing(meta?.id) ?? idOrNothing(meta?.session_id)
  if (!meta || !id) return undefined
  const [source, cwd, gitBranch] = [sourceOf(meta), idOrNothing(meta.cwd), idOrNothing(meta.git?.branch)]
  const isRun = ['exec', 'subagent'].includes(source ?? '') || meta.originator === 'codex_exec'
  // The application's own server of Codex counts as an editor there, whether it serves a chat or a task.
  const isServed = meta.originator === 'yeltocode' && source !== 'cli'
  const background = isRun || (isServed && isTaskWorktree(cwd ?? '', gitBranch))
  return { id, path, cwd, gitBranch, background, title: extractTitle(text), searched }
}

async function headOf(path: string): Promise<CodexHead | undefined> {
  const before = heads.get(path)
  if (before && !('bad' in before)) return before
  const file = await stat(path)
  if (!file.isFile() || before?.bad === file.size) return undefined
  const head = await readCodexHead(path, file.size)
  heads.set(path, head ?? { bad: file.size })
  return head
}

export async function ensureHeads(paths: readonly string[], concurrency: number) {
  const unreadable: string[] = []
  const found = await mapLimit(paths, concurrency, (path) => headOf(path).catch(() => void unreadable.push(path)))
  return { found: found.filter((head) => head !== undefined), unreadable }
}

/** Searches further for the first prompt: Codex's instructions before it can be long. */
export async function deepTitle(head: CodexHead, size: number): Promise<void> {
  const limit = Math.min(size, TITLE_SEARCH_BYTES)
  while (!head.title && head.searched < limit) {
    const bytes = Math.min(limit, Math.max(head.searched, 1) * 4)
    head.title = extractTitle(await readRange(head.path, 0, bytes))
    head.searched = bytes
  }
}

/** Reads the heads ahead of the first listing. */
export const warmCodexSessionList = async (): Promise<void> =>
  void (await ensureHeads(await rolloutFiles(codexHome()), WARM_CONCURRENCY))
