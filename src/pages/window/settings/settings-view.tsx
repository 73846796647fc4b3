import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { giveBack, KEEPS_KEYBOARD } from '#pages/kit/keyboard'
import { Button, ErrorBoundary, IconButton, modalDepth, tip } from '#pages/kit/ui'
import { closeSettingsAndFlush, fitsBeside, type SettingsSectionId, useSettingsOpen } from '#pages/model/modes'
import { usePage } from '#pages/model/parts'
import { NAV } from './nav/sections.ts'
import './settings.css'

const close = (): void => void closeSettingsAndFlush()

/** A change of appearance should be seen: the first visit to its page moves the screen aside. */
function useFirstLook(section: SettingsSectionId): void {
  const looked = useRef(section === 'appearance')
  useEffect(() => {
    if (section !== 'appearance' || looked.current) return
    looked.current = true
    if (fitsBeside()) useSettingsOpen.getState().setPeek(true)
  }, [section])
}

/** Takes the keyboard while the screen is open and gives it back to what had it. */
function useFocus() {
  const screen = useRef<HTMLElement>(null)
  const [before] = useState(() => document.activeElement)
  useEffect(() => {
    screen.current?.focus({ preventScroll: true })
    return () => {
      if (document.activeElement === document.body) giveBack(before)
    }
  }, [before])
  return screen
}

export function SettingsView() {
  const { section, peek, setSection, setPeek } = useSettingsOpen()
  const { label, subtitle } = NAV.find(({ id }) => id === section)!
  const View = usePage().settingsPages[section]
  const screen = useFocus()
  useFirstLook(section)

  const onKeyDown = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== 'Escape' || event.defaultPrevented || modalDepth() > 0) return
    // Beside a terminal, its Escape is its own.
    if (peek && !document.activeElement?.closest('.settings')) return
    event.preventDefault()
    close()
  })
  useEffect(() => {
    const listener = (event: KeyboardEvent) => onKeyDown(event)
    addEventListener('keydown', listener)
    return () => removeEventListener('keydown', listener)
  }, [])

  return (
    <section
      ref={screen}
      className="settings"
      aria-label="Настройки"
      tabIndex={-1}
      data-peek={peek || undefined}
      {...KEEPS_KEYBOARD}
    >
      <header className="settings-header">
        <div>
          <h1>{label}</h1>
          <p className="ui-clamp">{subtitle}</p>
        </div>
        <Button
          kind="quiet"
          icon={peek ? 'maximize' : 'dock'}
          aria-pressed={peek}
          onClick={() => setPeek(!peek)}
          {...tip(
            peek
              ? 'Развернуть настройки на весь центр окна'
              : 'Отодвинуть настройки в колонку справа — чтобы видеть, что меняется',
          )}
        >
          {peek ? 'На весь экран' : 'Не заслонять'}
        </Button>
        <IconButton icon="close" label="Закрыть (Esc)" aria-label="Закрыть" onClick={close} />
      </header>
      <div key={section} className="settings-body">
        {/* A page that fails, or whose script doesn't load, leaves Escape and the other sections working. */}
        <ErrorBoundary label="Настройки дали сбой">
          <div className="settings-page">
            <View onClose={close} onSection={setSection} />
          </div>
        </ErrorBoundary>
      </div>
    </section>
  )
}
