import { type KeyboardEvent, useEffect, useId, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import { BACKDROP, dismissAndForward } from '#pages/harness'
import { formatCombo, hotkeyFor } from '#pages/kit/hotkeys'
import { Icon } from '#pages/kit/icons'
import { Overlay, useModalDialog } from '#pages/kit/ui'
import { useChromeStore } from '#pages/model/modes'
import { useSettingsStore } from '#pages/model/settings'
import type { PaletteEntry } from './entry.ts'
import { visibleEntries } from './match.ts'
import { actionOffered } from './runners.ts'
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
  const [chosen, setChosen] = useState(0)
  const entries = visibleEntries(useEntries(), query)
  const selected = Math.min(chosen, entries.length - 1)

  function run(entry: PaletteEntry | undefined): void {
    if (!entry) return
    // Closed before it acts: what the entry opens has to find the focus where it was.
    flushSync(onClose)
    entry.run()
  }

  function onKeyDown(event: KeyboardEvent) {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key]
    if (step) {
      event.preventDefault()
      setChosen(Math.max(0, Math.min(entries.length - 1, selected + step)))
    } else if (event.key === 'Enter' && !event.nativeEvent.isComposing) {
      event.preventDefault()
      run(entries[selected])
    }
  }

  return (
    <Overlay>
      {/* biome-ignore lint/a11y/noStaticElementInteractions: the keyboard has Escape */}
      <div
        className="palette-backdrop"
        {...BACKDROP}
        onMouseDown={(event) => event.target === event.currentTarget && dismissAndForward(event, onClose)}
      >
        <div ref={dialog} className="palette" role="dialog" aria-modal="true" aria-label="Палитра команд">
          <div className="palette-field">
            <Icon name="search" />
            <input
              // biome-ignore lint/a11y/noAutofocus: the palette is opened to type into it
              autoFocus
              value={query}
              placeholder="Панель, воркспейс, промпт или команда…"
              spellCheck={false}
              role="combobox"
              aria-label="Поиск"
              aria-expanded="true"
              aria-controls={listId}
              aria-activedescendant={entries[selected] && `${listId}-${selected}`}
              onFocus={({ target }) => target.select()}
              onChange={({ target }) => {
                setQuery(target.value)
                setChosen(0)
              }}
              onKeyDown={onKeyDown}
            />
            <kbd>esc</kbd>
          </div>
          <div id={listId} className="palette-list" role="listbox" aria-label="Найденное">
            {entries.map((entry, index) => (
              <Row
                key={entry.id}
                id={`${listId}-${index}`}
                entry={entry}
                heading={entry.section === entries[index - 1]?.section ? undefined : entry.section}
                selected={index === selected}
                onPoint={() => setChosen(index)}
                onRun={() => run(entry)}
              />
            ))}
            {entries.length === 0 && <p className="palette-empty">Ничего не нашлось</p>}
          </div>
          <Keys />
        </div>
      </div>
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
  const { section, label, sub, hint, icon, color } = entry
  const row = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (selected) row.current?.scrollIntoView({ block: 'nearest' })
  }, [selected])
  return (
    <>
      {heading && (
        <h3 role="presentation" data-waiting={section === 'Ждут вас' || undefined}>
          {heading}
        </h3>
      )}
      {/* biome-ignore lint/a11y/useKeyWithClickEvents: the field above has the keyboard */}
      <div
        ref={row}
        id={id}
        className="palette-row"
        role="option"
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
  const commandBar =
    settings.hotkeysEnabled !== false && actionOffered('command-bar')
      ? formatCombo(hotkeyFor(settings, 'command-bar'))
      : ''
  return (
    <footer className="palette-keys">
      <span>↑↓ выбрать</span>
      <span>↵ открыть</span>
      <span>esc закрыть</span>
      {commandBar && <span>{commandBar} — команда приложению словами</span>}
    </footer>
  )
}
