import { type KeyboardEvent, useEffect, useId, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { formatCombo, hotkeyFor } from '#pages/kit/hotkeys'
import { Icon } from '#pages/kit/icons'
import { runCommand } from '#pages/kit/keyboard'
import {
  AIMED_CLICKS_ONLY,
  Backdrop,
  dismissAndForward,
  ListEmpty,
  ListHeading,
  nextIndex,
  Overlay,
  TextInput,
  useModalDialog,
} from '#pages/kit/ui'
import { useChromeStore } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import type { PaletteEntry } from './entry.ts'
import { visibleEntries } from './match.ts'
import { useEntries } from './use-entries.ts'
import './palette.css'

export function CommandPaletteHost() {
  const { paletteOpen, closePalette } = useChromeStore()
  return paletteOpen ? <CommandPalette onClose={closePalette} /> : null
}

/** One field over everything that a window can reach. */
function CommandPalette({ onClose }: { onClose(): void }) {
  const dialog = useModalDialog(onClose)
  const listId = useId()
  const [query, setQuery] = useState(() => useChromeStore.getState().paletteQuery)
  /** An id, since rows come in above while agents begin to wait: Enter runs what the user has seen selected. */
  const [chosen, setChosen] = useState<string>()
  const entries = visibleEntries(useEntries(), query)
  const selected = Math.max(
    0,
    entries.findIndex(({ id }) => id === chosen),
  )
  const selectedId = entries[selected]?.id
  if (selectedId !== chosen) setChosen(selectedId)

  function run(entry: PaletteEntry | undefined): void {
    if (!entry || entry.disabled) return
    // Closed before it acts: what the entry opens has to find the focus where it was.
    flushSync(onClose)
    runCommand(() => entry.run())
  }

  function onKeyDown(event: KeyboardEvent) {
    // Home and End stay with the caret.
    const next = event.key.startsWith('Arrow') ? nextIndex(event.key, selected, entries.length) : undefined
    if (next === undefined) return
    event.preventDefault()
    setChosen(entries[next]?.id)
  }

  return (
    <Overlay>
      <Backdrop className="palette-backdrop" onPress={(event) => dismissAndForward(event, onClose)}>
        <div ref={dialog} className="palette" role="dialog" aria-modal="true" aria-label="Палитра команд">
          <div className="palette-field">
            <Icon name="search" />
            <TextInput
              autoFocus
              value={query}
              placeholder="Панель, воркспейс, промпт или команда…"
              role="combobox"
              label="Поиск"
              aria-expanded="true"
              aria-controls={listId}
              aria-activedescendant={entries[selected] && `${listId}-${selected}`}
              onFocus={({ target }) => target.select()}
              onChange={(text) => {
                setQuery(text)
                setChosen(undefined)
              }}
              onKeyDown={onKeyDown}
              onEnter={() => run(entries[selected])}
            />
            <kbd>esc</kbd>
          </div>
          <div id={listId} className="palette-list" role="listbox" aria-label="Найденное" {...AIMED_CLICKS_ONLY}>
            {entries.map((entry, index) => (
              <Row
                key={entry.id}
                id={`${listId}-${index}`}
                entry={entry}
                heading={entry.section === entries[index - 1]?.section ? undefined : entry.section}
                selected={index === selected}
                onPoint={() => setChosen(entry.id)}
                onRun={() => run(entry)}
              />
            ))}
            {entries.length === 0 && <ListEmpty>Ничего не нашлось</ListEmpty>}
          </div>
          <Keys />
        </div>
      </Backdrop>
    </Overlay>
  )
}

interface RowProps {
  id: string
  entry: PaletteEntry
  heading: string | undefined
  selected: boolean
  onPoint(): void
  onRun(): void
}

function Row({ id, entry, heading, selected, onPoint, onRun }: RowProps) {
  const { section, label, sub, hint, icon, color, disabled } = entry
  const row = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (selected) row.current?.scrollIntoView({ block: 'nearest' })
  }, [selected])
  return (
    <>
      {heading && (
        <ListHeading role="presentation" data-waiting={section === 'Ждут вас' || undefined}>
          {heading}
        </ListHeading>
      )}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the field above has the keyboard */}
      <div
        ref={row}
        id={id}
        className="palette-row"
        role="option"
        aria-disabled={disabled}
        tabIndex={-1}
        aria-selected={selected}
        onMouseMove={onPoint}
        onClick={onRun}
      >
        <span className="palette-glyph" style={{ color }}>
          {icon ? <Icon name={icon} /> : color && <span className="palette-dot" />}
        </span>
        <span className="palette-label">{label}</span>
        <span className="palette-sub">{sub}</span>
        {hint && <span className="palette-hint">{hint}</span>}
      </div>
    </>
  )
}

function Keys() {
  const settings = useSettingsStore((store) => store.settings)
  const commandBar = settings.hotkeysEnabled !== false && formatCombo(hotkeyFor(settings, 'command-bar'))
  return (
    <footer className="palette-keys">
      <span>↑↓ выбрать</span>
      <span>↵ открыть</span>
      <span>esc закрыть</span>
      {commandBar && <span>{commandBar} — общий YeltoAgent</span>}
    </footer>
  )
}
