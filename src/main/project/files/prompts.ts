import { randomUUID } from 'node:crypto'
import { idOrNothing, objectOrEmpty, onlyTexts, serialQueue, textOrEmpty } from '#shared/base'
import { cleanTags, type SavedPrompt } from '#shared/library/items'
import { readWithBackup, sha256, writeJsonAtomic } from '#shared/platform'

/** An id that is the same at every reading: with a new one each time, an edit would store a second copy. */
const idFromContent = (...content: unknown[]): string => sha256(JSON.stringify(content)).slice(0, 32)

/** Nothing for a record without title and text. `place` keeps equal records of the file apart. */
function normalizePrompt(value: unknown, place?: number): SavedPrompt | undefined {
  const given = objectOrEmpty(value)
  const title = textOrEmpty(given.title).trim()
  const body = textOrEmpty(given.body)
  if (!title && !body) return
  const tags = cleanTags(onlyTexts(given.tags))
  return {
    id: idOrNothing(given.id) ?? idFromContent(title, body, place),
    title: title || 'Без названия',
    body,
    ...(tags.length > 0 && { tags }),
    createdAt: Number.isFinite(given.createdAt) ? Number(given.createdAt) : Date.now(),
  }
}

/** The user's own prompts, in the file at `path`. */
export function createPrompts(path: string) {
  /** Each operation reads the file, and most write it back. */
  const operations = serialQueue()

  async function readAll(): Promise<SavedPrompt[]> {
    const { value, blocked } = await readWithBackup<unknown[]>(path, (stored) =>
      Array.isArray(stored) ? stored : null,
    )
    if (blocked) throw new Error('Библиотека промптов сейчас не читается. Проверьте доступ к папке данных и повторите.')
    return (value ?? []).flatMap((record, place) => normalizePrompt(record, place) ?? [])
  }

  const persist = (prompts: SavedPrompt[]) =>
    writeJsonAtomic(path, prompts, { tempEnding: '.tmp' }).catch((error) => {
      console.error('[prompts] не удалось сохранить prompts.json:', error)
      throw error
    })

  return {
    /** The newest first. */
    async listPrompts(): Promise<SavedPrompt[]> {
      const prompts = await operations.run(readAll)
      return prompts.sort((a, b) => b.createdAt - a.createdAt)
    },

    savePrompt: (change: Record<string, unknown>) =>
      operations.run(async () => {
        const prompts = await readAll()
        const id = idOrNothing(change.id) ?? randomUUID()
        const base = prompts.find((prompt) => prompt.id === id)
        const saved = normalizePrompt({
          id,
          title: change.title ?? base?.title,
          body: change.body ?? base?.body,
          tags: change.tags ?? base?.tags,
          createdAt: base?.createdAt,
        })
        if (!saved) throw new Error('Пустой промпт: укажите заголовок или текст')
        await persist(base ? prompts.map((prompt) => (prompt === base ? saved : prompt)) : [...prompts, saved])
        return saved
      }),

    deletePrompt: (id: string) =>
      operations.run(async () => {
        const prompts = await readAll()
        const kept = prompts.filter((prompt) => prompt.id !== id)
        if (kept.length < prompts.length) await persist(kept)
      }),
  }
}
