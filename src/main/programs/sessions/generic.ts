// Programs whose sessions we cannot write get the conversation as a file in the project, and a prompt that names it.

import { existsSync } from 'node:fs'
import { mkdir, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { projectFile } from '#main/base/path-guards'
import { writeIfMissing } from '#shared/platform'
import { DIGEST_MAX_CHARS, renderDigest, transcriptPieces } from '#shared/programs/canon'
import type { LaunchPatch } from '#shared/programs/sessions'
import { encodeText, writeWhole } from './stream/write-lines.ts'
import type { SessionAdapter, SessionStore } from './types.ts'

const HANDOFF_DIR = join('.yelto', 'handoff')
const IGNORE_BODY = '# Транскрипты переносов беседы YeltoCode: содержимое переписки, в репозиторий им нельзя.\n*\n'
const PATCH_CACHE_MAX = 32

/** By folder and conversation, the oldest first: only a write knows the conversation well enough for a digest. */
const patches = new Map<string, LaunchPatch>()

function remember(key: string, patch: LaunchPatch) {
  patches.delete(key)
  patches.set(key, patch)
  for (const old of [...patches.keys()].slice(0, -PATCH_CACHE_MAX)) patches.delete(old)
}

const fileOf = (cwd: string, conversationId: string): string =>
  join(cwd, HANDOFF_DIR, `${conversationId.replace(/[^\w-]/g, '') || 'conversation'}.md`)

const shellQuote = (path: string): string => (path.includes('"') ? `'${path.replaceAll("'", '')}'` : `"${path}"`)

/** Without a command the pane is a bare shell, which would run the prompt. */
const patchFor = (command: string, seedPrompt?: string): LaunchPatch => ({
  agent: 'custom',
  resume: false,
  ...(command && { customCommand: command, ...(seedPrompt && { seedPrompt }) }),
})

const shortSeed = (path: string): string =>
  `Это продолжение беседы, перенесённой сюда YeltoCode. Не начинай с нуля: прочитай файл ${shellQuote(path)} целиком, прежде чем отвечать — в нём вся история без сокращений. Затем продолжи работу с того места, где беседа оборвалась.`

async function keepOutOfGit(folder: string) {
  await mkdir(folder, { recursive: true })
  await writeIfMissing(join(folder, '.gitignore'), IGNORE_BODY)
}

export const genericAdapter: SessionAdapter = {
  caps: {
    provider: 'generic',
    level: 'digest',
    canDiscover: false,
    canRead: false,
    canWrite: true,
    canAppend: false,
    canAssignId: false,
    keepsToolCalls: false,
    keepsReasoning: false,
    cwdSensitive: true,
    maxPromptChars: DIGEST_MAX_CHARS,
    verifiedAgainst: 'n/a',
  },

  async probe({ cmd }) {
    const command = cmd.trim()
    const note = command
      ? `перенос дайджестом (${command}): пишем .yelto/handoff/<беседа>.md и впечатываем ссылку на него первым промптом`
      : 'команда CLI не задана: панель без команды — обычный shell, дайджест впечатывать некуда'
    return { available: command !== '', note }
  },

  discover: async () => [],

  async read() {
    throw new Error('generic-адаптер не читает историю: у этих CLI нет доступного стора сессий')
  },

  async write({ session, ctx, mode }) {
    const { conversationId, messages } = session
    const command = ctx.cmd.trim()
    const path = fileOf(ctx.cwd, conversationId)
    await projectFile(ctx.cwd, path)
    await keepOutOfGit(dirname(path))
    await writeWhole(path, encodeText(transcriptPieces(session)))

    const warnings = [
      mode === 'append' && 'этот CLI не умеет дозапись истории — файл переноса перезаписан целиком',
      'перенос дайджестом: вызовы инструментов и рассуждения станут текстом, нативной сессии в целевом CLI не появится',
      !command &&
        'команда CLI неизвестна: транскрипт записан в файл, но первым промптом не впечатан — иначе дайджест ушёл бы в обычный shell и выполнился как команды',
    ].filter((warning) => warning !== false)
    // Only a copy of a conversation goes into such a program.
    const options = { maxChars: DIGEST_MAX_CHARS, transcriptPath: shellQuote(path), copy: true }
    const digest = renderDigest(session, options)
    const patch = patchFor(command, digest)
    remember(`${ctx.cwd}|${conversationId}`, patch)
    const cursor = { bytes: (await stat(path)).size, lines: messages.length, mtime: Date.now() }
    return { provider: 'generic', sessionId: conversationId, path, written: messages.length, cursor, warnings, patch }
  },

  resumeSpec(conversationId, { cwd, cmd }) {
    const path = fileOf(cwd, conversationId)
    return (
      patches.get(`${cwd}|${conversationId}`) ?? patchFor(cmd.trim(), existsSync(path) ? shortSeed(path) : undefined)
    )
  },

  existsSync: (conversationId, { cwd }) => existsSync(fileOf(cwd, conversationId)),
}

export const genericStore: SessionStore = {
  adapter: genericAdapter,
  home: (_env, cwd) => cwd,
  slowListing: true,
  continueBudget: 300_000,
}
