import { type KeyboardEvent, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { KEEPS_KEYBOARD } from '#pages/kit/keyboard'
import { arrowKeys, ListEmpty, TextInput, tip } from '#pages/kit/ui'
import { useExtensions } from '#pages/model/extensions'
import { closeSettingsAndFlush, useSettingsOpen } from '#pages/model/modes'
import { filterNav } from './sections.ts'

/** Takes the place of the workspaces while the settings are open. */
export function SidebarSettingsNav() {
  const { section, setSection } = useSettingsOpen()
  const [query, setQuery] = useState('')
  const sections = filterNav(query)
  const wanted = query.trim().toLowerCase()
  const pages = useExtensions()
    .filter(({ enabled, manifest }) => enabled && manifest.name.toLowerCase().includes(wanted))
    .flatMap(({ manifest: { id, name, pages = [] } }) =>
      pages.map((page) => ({ extension: id, page: page.id, title: `${name} · ${page.title}` })),
    )

  function onKeyDown(event: KeyboardEvent) {
    if (event.key !== 'Escape' || !query) return
    event.preventDefault()
    event.stopPropagation()
    setQuery('')
  }

  async function openPage({ extension, page }: { extension: string; page: string }) {
    try {
      await yelto.extensionsControl('page', { id: extension, page })
    } catch {
      // The section "extensions" tells what is wrong with this one.
      setSection('extensions')
    }
  }

  return (
    <div className="settings-nav" {...KEEPS_KEYBOARD}>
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
      <TextInput
        type="search"
        value={query}
        placeholder="Поиск раздела…"
        label="Поиск раздела настроек"
        onChange={setQuery}
        onEnter={() => sections[0] && setSection(sections[0].id)}
        onKeyDown={onKeyDown}
      />
      <nav aria-label="Разделы настроек" onKeyDown={arrowKeys()}>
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
        {sections.length === 0 && pages.length === 0 && <ListEmpty>Ничего не найдено</ListEmpty>}
      </nav>
    </div>
  )
}
