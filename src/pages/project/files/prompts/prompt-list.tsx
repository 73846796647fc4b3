import { useState } from 'react'
import { Badge, Button, ListEmpty, TextInput, tip, VirtualList } from '#pages/kit/ui'
import { searchable } from '#shared/base'
import type { SavedPrompt } from '#shared/library/items'

const ROW_HEIGHT = 32

interface PromptListProps {
  /** Undefined until the first answer. */
  prompts: readonly SavedPrompt[] | undefined
  editedId: string | null | undefined
  onChoose(prompt: SavedPrompt): void
  onNew(): void
}

export function PromptList({ prompts, editedId, onChoose, onNew }: PromptListProps) {
  const [query, setQuery] = useState('')
  const wanted = searchable(query.trim())
  const listed = (prompts ?? []).filter(({ title, tags = [] }) =>
    [title, ...tags].some((text) => searchable(text).includes(wanted)),
  )
  const none = prompts?.length === 0 ? 'Промптов пока нет.' : 'Ничего не найдено.'
  return (
    <div className="prompt-list">
      <TextInput label="Поиск" placeholder="Поиск по названию и тегам…" autoFocus value={query} onChange={setQuery} />
      {listed.length === 0 && <ListEmpty>{prompts ? none : 'Загрузка…'}</ListEmpty>}
      <VirtualList items={listed} keyOf={({ id }) => id} rowHeight={ROW_HEIGHT}>
        {(prompt) => (
          <button
            type="button"
            className="prompt-row"
            aria-current={prompt.id === editedId}
            onClick={() => onChoose(prompt)}
          >
            <span className="prompt-title" {...tip(prompt.title)}>
              {prompt.title}
            </span>
            {prompt.tags?.map((tag) => (
              <Badge key={tag}>{tag}</Badge>
            ))}
          </button>
        )}
      </VirtualList>
      <Button icon="plus" onClick={onNew}>
        Новый промпт
      </Button>
    </div>
  )
}
