import { readFile } from 'node:fs/promises'
import { codexConfig } from '#main/base/platform'
import { messageOf, textOrEmpty } from '#shared/base'
import { PRIVATE_FILE, readJsonSync, sha256, writeJsonAtomic } from '#shared/platform'
import type { ChatEngineConfig, Instructions } from '../../engine.ts'
import { fitMemory, namesLeftOut, noteText } from '../../system-prompt.ts'
import type { Connection } from './connection.ts'

const INSTEAD = 'Инструкции этого чата обновились. Вместо прежних действуют эти:'
const CHANGED_NOTES = 'Заметки в твоей памяти изменились. Теперь в них:'

/** Ours take the place of those that the user has given Codex, so they have to hold them. */
const usersOwn = ({ readOnly, env }: ChatEngineConfig): string =>
  readOnly ? '' : textOrEmpty(codexConfig(env.CODEX_HOME || undefined).developer_instructions).trim()

export const instructionsOf = async (config: ChatEngineConfig): Promise<string> =>
  [usersOwn(config), await readFile(config.systemPromptFile, 'utf8')].filter(Boolean).join('\n\n')

/** What a thread was told last, in hashes. */
interface Heard {
  threadId: string
  lasting: string
  /** by their names */
  notes: Record<string, string>
}

function memoryNews(heard: Heard['notes'], { memory, memoryTokens }: Instructions): string {
  const changed = memory.filter(({ name, text }) => heard[name] !== sha256(text))
  const told = fitMemory(changed, memoryTokens)
  const leftOut = namesLeftOut(changed, told)
  const gone = Object.keys(heard).filter((name) => !memory.some((note) => note.name === name))
  return [
    ...(told.length > 0 ? [CHANGED_NOTES, ...told.map(noteText)] : []),
    ...(leftOut ? [`Изменились и эти, но не поместились сюда целиком: ${leftOut}.`] : []),
    ...(gone.length > 0 ? [`Этих заметок в твоей памяти больше нет: ${gone.join(', ')}.`] : []),
  ].join('\n\n')
}

/**
 * A thread keeps the instructions with which it was begun, and Codex passes over those that come later: they are added
 * to it. There they stay and cost something in every turn, so a new date or note does not bring all the rest once more.
 * Codex itself tells a thread of each new date.
 */
export async function tellInstructions(
  { request }: Connection,
  config: ChatEngineConfig,
  threadId: string,
  isNew: boolean,
): Promise<void> {
  const { systemPromptFile, instructions } = config
  if (!instructions) return
  const heardFile = `${systemPromptFile}.heard.json`
  const now: Heard = {
    threadId,
    lasting: sha256(usersOwn(config) + instructions.lasting),
    notes: Object.fromEntries(instructions.memory.map(({ name, text }) => [name, sha256(text)])),
  }
  try {
    if (!isNew) {
      const heard = readJsonSync<Heard>(heardFile)
      const text =
        heard?.threadId === threadId && heard.lasting === now.lasting
          ? memoryNews(heard.notes, instructions)
          : `${INSTEAD}\n\n${await instructionsOf(config)}`
      if (!text) return
      const content = [{ type: 'input_text', text }]
      await request('thread/inject_items', { threadId, items: [{ type: 'message', role: 'developer', content }] })
    }
    await writeJsonAtomic(heardFile, now, { backup: false, mode: PRIVATE_FILE })
  } catch (error) {
    // An older Codex can't be told. The conversation goes on.
    console.warn('[chats] Codex не получил новые инструкции:', messageOf(error))
  }
}
