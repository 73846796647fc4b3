import { foldSpaces, textOrEmpty } from '#shared/base'
import { checkedName, listMemory, readMemory, readNotes, writeMemory } from './notes.ts'

const SNIPPET_BEFORE = 40
const SNIPPET_AFTER = 80

interface Tool {
  name: string
  path: string
  description: string
  input: Record<string, string>
  run(root: string, body: Record<string, unknown>): Promise<unknown>
}

/** Stricter than for the pages: these names come from programs. */
const nameIn = (body: Record<string, unknown>): string =>
  checkedName(textOrEmpty(body.name), (name) => /^[\wа-яА-ЯёЁ .()-]+$/.test(name))

async function search(root: string, query: string) {
  const needle = query.trim().toLowerCase()
  const notes = (needle && (await readNotes(root))) || []
  return notes.flatMap(({ name, text, updatedAt }) => {
    const found = text.toLowerCase().indexOf(needle)
    if (found < 0 && !name.toLowerCase().includes(needle)) return []
    const at = Math.max(0, found)
    const around = text.slice(Math.max(0, at - SNIPPET_BEFORE), at + needle.length + SNIPPET_AFTER)
    return [{ name, updatedAt, snippet: foldSpaces(around) }]
  })
}

async function backlinksOf(root: string, name: string) {
  const isTarget = (other: string) => other.toLowerCase() === name.toLowerCase()
  const { notes } = await listMemory(root)
  const linking = notes.filter((note) => !isTarget(note.name) && note.links.some(isTarget))
  return { name, backlinks: linking.map((note) => ({ name: note.name, updatedAt: note.updatedAt })) }
}

export const TOOLS: readonly Tool[] = [
  {
    name: 'memory_list',
    path: '/memory/list',
    description: 'Список заметок памяти проекта с исходящими викилинками и временем правки.',
    input: { root: 'string (абсолютный путь к папке проекта)' },
    run: listMemory,
  },
  {
    name: 'memory_read',
    path: '/memory/read',
    description: 'Содержимое одной заметки (markdown). Пустая строка, если заметки нет.',
    input: { root: 'string', name: 'string (имя заметки без .md)' },
    async run(root, body) {
      const name = nameIn(body)
      return { name, content: await readMemory(root, name) }
    },
  },
  {
    name: 'memory_search',
    path: '/memory/search',
    description: 'Полнотекстовый поиск по именам и содержимому заметок; возвращает фрагменты.',
    input: { root: 'string', query: 'string' },
    run: (root, { query }) => search(root, textOrEmpty(query)),
  },
  {
    name: 'memory_backlinks',
    path: '/memory/backlinks',
    description: 'Заметки, ссылающиеся на указанную через [[имя]] (обратные ссылки).',
    input: { root: 'string', name: 'string' },
    run: (root, body) => backlinksOf(root, nameIn(body)),
  },
  {
    name: 'memory_write',
    path: '/memory/write',
    description: 'Создаёт или перезаписывает заметку. Папка .yeltomemory создаётся при нужде.',
    input: { root: 'string', name: 'string', content: 'string (markdown)' },
    async run(root, body) {
      const name = nameIn(body)
      if (typeof body.content !== 'string') throw new Error('content должен быть строкой')
      await writeMemory(root, name, body.content)
      return { name, bytes: Buffer.byteLength(body.content) }
    },
  },
]
