import { type KeyboardEvent, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { tip } from '#pages/kit/ui'
import { closeSettingsAndFlush, useSettingsOpen } from '#pages/model/modes'
import { frame } from '../frame.ts'
import { filterNav } from './sections.ts'
import { useExtensions } from './use-extensions.ts'

/** Takes the place of the workspaces while the settings are open. */
export function SidebarSettingsNav() {
  const { section, setSection } = useSettingsOpen()
  const [query, setQuery] = useState('')
  const sections = filterNav(query).filter(({ id }) => frame.hasSettingsPage(id))
  const wanted = query.trim().toLowerCase()
  const pages = useExtensions()
    .filter(({ enabled, manifest }) => enabled && manifest.name.toLowerCase().includes(wanted))
    .flatMap(({ manifest: { id, name, pages = [] } }) =>
      pages.map((page) => ({ extension: id, page: page.id, title: `${name} · ${page.title}` })),
    )

  function onKeyDown(event: KeyboardEvent) {
    if (event.key === 'Enter' && sections[0]) setSection(sections[0].id)
    if (event.key !== 'Escape' || !query) return
    event.preventDefault()
    event.stopPropagation()
    setQuery('')
  }

  async function openPage({ extension, page }: { extension: string; page: string }) {
    try {
      await globalThis.yelto?.extensionsControl?.('page', { id: extension, page })
    } catch {
      // Its section tells what is wrong with the extension.
      setSection('extensions')
    }
  }

  return (
    <div className="settings-nav">
      <button
        type="button"
        className="sidebar-entry"
        {...tip('Закрыть настройки (Esc)')}
        onClick={closeSettingsAndFlush}
      >
        <Icon name="arrow-left" />
        <span>Назад</span>
      </button>
      <h2>Настройки</h2>
      <input
        type="search"
        value={query}
        placeholder="Поиск раздела…"
        aria-label="Поиск раздела настроек"
        spellCheck={false}
        onChange={({ target }) => setQuery(target.value)}
        onKeyDown={onKeyDown}
      />
      <nav aria-label="Разделы настроек">
        {sections.map(({ id, icon, label }) => (
          <button
            key={id}
            type="button"
            className="sidebar-entry"
            aria-current={id === section ? 'page' : undefined}
            onClick={() => setSection(id)}
          >
            <Icon name={icon} size={16} />
            <span>{label}</span>
          </button>
        ))}
        {pages.map((entry) => (
          <button
            key={`${entry.extension}/${entry.page}`}
            type="button"
            className="sidebar-entry"
            onClick={() => openPage(entry)}
          >
            <Icon name="plugin" size={16} />
            <span>{entry.title}</span>
          </button>
        ))}
        {sections.length === 0 && pages.length === 0 && <p className="sidebar-hint">Ничего не найдено</p>}
      </nav>
    </div>
  )
}
