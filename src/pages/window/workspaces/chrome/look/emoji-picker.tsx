import { type ReactNode, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { Button, List, ListEmpty, ListHeading, Popover, TextInput, tip } from '#pages/kit/ui'
import { firstGrapheme } from '#pages/model/records'
import { ColorRow } from './color-row.tsx'
import { readRecent, rememberEmoji, searchEmoji } from './emoji-search.ts'
import { EMOJI_GROUPS, type Emoji } from './emoji-table.ts'
import './look.css'

interface Props {
  anchor: Element
  value: string | undefined
  title?: string
  /** What else can be done with the thing, above the choice. */
  actions?: ReactNode
  colors?: {
    name: string | undefined
    sel: string | undefined
    onChange(patch: { nameColor?: string; selColor?: string }): void
  }
  /** The empty text takes the emoji away. */
  onPick(emoji: string): void
  onClose(): void
}

export function EmojiPicker({ anchor, value, title = 'Выбор значка', actions, colors, onPick, onClose }: Props) {
  const [query, setQuery] = useState('')
  const [recent] = useState(() => readRecent().map((e): Emoji => ({ e, k: e })))

  function choose(emoji: string) {
    rememberEmoji(emoji)
    onPick(emoji)
    onClose()
  }

  const listed = searchEmoji(query)
  const found = listed.length > 0 ? listed : pasted(query)
  const grid = (items: readonly Emoji[]) => <EmojiGrid items={items} value={value} onChoose={choose} />
  return (
    <Popover at={anchor} label={title} className="emoji-picker" onClose={onClose}>
      {actions && <div className="emoji-actions">{actions}</div>}
      {colors && (
        <>
          <ColorRow
            label="Название"
            hint="Цвет текста названия воркспейса в сайдбаре"
            value={colors.name}
            onPickColor={(nameColor) => colors.onChange({ nameColor })}
          />
          <ColorRow
            label="Выделение"
            hint="Цвет полосы и подложки выделенной строки воркспейса"
            value={colors.sel}
            onPickColor={(selColor) => colors.onChange({ selColor })}
          />
        </>
      )}
      <div className="emoji-head">
        <Icon name="search" />
        <TextInput
          type="search"
          autoFocus
          value={query}
          placeholder="Поиск: ракета, баг, кот…"
          label="Поиск значка"
          onChange={setQuery}
        />
        {value && (
          <Button kind="quiet" {...tip('Снять значок — вернуть цветную точку')} onClick={() => choose('')}>
            Без значка
          </Button>
        )}
      </div>
      <List grid label="Значки" className="emoji-body">
        {query.trim() ? (
          found.length > 0 ? (
            grid(found)
          ) : (
            <ListEmpty>Ничего не нашлось. Можно вставить любой эмодзи в поле поиска — он появится здесь.</ListEmpty>
          )
        ) : (
          <>
            {recent.length > 0 && <ListHeading>Недавние</ListHeading>}
            {recent.length > 0 && grid(recent)}
            {EMOJI_GROUPS.map(({ id, title: heading, items }) => (
              <section key={id}>
                <ListHeading>{heading}</ListHeading>
                {grid(items)}
              </section>
            ))}
          </>
        )}
      </List>
    </Popover>
  )
}

/** An emoji that the table lacks can still be chosen. */
function pasted(query: string): Emoji[] {
  const e = firstGrapheme(query.trim())
  return /[\p{Extended_Pictographic}\p{Regional_Indicator}]/u.test(e) ? [{ e, k: e }] : []
}

function EmojiGrid({
  items,
  value,
  onChoose,
}: {
  items: readonly Emoji[]
  value: string | undefined
  onChoose(emoji: string): void
}) {
  return (
    <div className="emoji-grid">
      {items.map(({ e, k }) => (
        <button
          key={e}
          type="button"
          aria-pressed={e === value}
          {...tip(k.split(' ')[0] ?? e)}
          onClick={() => onChoose(e)}
        >
          {e}
        </button>
      ))}
    </div>
  )
}
