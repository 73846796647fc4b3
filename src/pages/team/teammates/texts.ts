import { trashOf } from '#pages/team/chats'
import type { AgentAccess } from '#shared/programs/chats'
import type { TeammateAgent } from '#shared/team/teammates'

type Rights = Pick<TeammateAgent, 'engine' | 'access'>

/** By the place that it wants to change, Codex decides whether it asks: an edit and a command are the same to it. */
const CODEX_EDITS =
  'Правит файлы и выполняет команды в своих папках без вопросов. Спрашивает, когда нужны сеть или другие папки'

const ACCESS: Record<AgentAccess, string> = {
  read: 'Смотрит файлы, ничего не меняет',
  edits: 'Правит и удаляет файлы в своих папках, о командах спрашивает',
  full: 'Файлы и команды без вопросов',
}

export const accessHint = ({ engine, access }: Rights): string =>
  engine === 'codex' && access === 'edits' ? CODEX_EDITS : ACCESS[access]

/** What the agent can't do while nobody is there to answer; nothing for one that never asks. */
export function unattendedHint({ engine, access }: Rights): string {
  const isCodex = engine === 'codex'
  if (access === 'full' || (isCodex && access === 'read')) return ''
  const asks = isCodex
    ? 'Когда агенту нужны сеть или другие папки, он спрашивает разрешения. Если ответить некому, он обойдётся без них.'
    : 'Перед командами агент спрашивает разрешения. Если ответить некому, он их не выполнит.'
  return `${asks} Для работы без вас выберите в настройках агента доступ «Полный».`
}

export const removeQuestion = (home: string): string =>
  `Точно удалить? Чаты, память и скиллы исчезнут, файлы из дома уйдут в ${trashOf(home)}`
