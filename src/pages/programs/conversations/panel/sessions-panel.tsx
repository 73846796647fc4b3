import { type KeyboardEvent, useEffect, useMemo, useRef, useState } from 'react'
import { create } from 'zustand'
import { Icon } from '#pages/kit/icons'
import { type Anchor, IconButton, TextInput, tip, useClock } from '#pages/kit/ui'
import { useChromeStore } from '#pages/model/modes'
import { type SessionListRow, sessionWhen } from '#shared/programs/conversations'
import { letterOf } from '#shared/window/keys'
import type { Workspace } from '#shared/window/state'
import { holds, type OpenSessionResult } from '../open/open-session.ts'
import { useOpening } from '../open/use-opening.ts'
import { launchOf, rowKey, shortWhen } from '../rows.ts'
import { readSessionPrefs, type SessionPrefs, writeSessionPrefs } from '../store/lists.ts'
import { loadProviders } from '../store/operations.ts'
import { useSessionStore } from '../store/store.ts'
import { pinnedFirst } from './layout.ts'
import { Filters, NoRows, Notes, SearchEverywhere } from './panel-parts.tsx'
import { RowMenu } from './row-menu.tsx'
import { findSessions, searchWords } from './search.tsx'
import { SessionList } from './session-list.tsx'
import { SessionRow } from './session-row.tsx'
import { useSessionList } from './use-session-list.ts'
import './sessions-panel.css'

const CURSOR_STEPS: Readonly<Record<string, number>> = { ArrowDown: 1, ArrowUp: -1 }

/** By workspace: a session that opens in another one takes the user there, and this panel goes. */
const usePendingNotes = create<Record<string, string | undefined>>()(() => ({}))

function useNote(workspaceId: string) {
  const [note, setNote] = useState('')
  const pending = usePendingNotes((notes) => notes[workspaceId])
  useEffect(() => {
    if (!pending) return
    setNote(pending)
    usePendingNotes.setState({ [workspaceId]: undefined })
  }, [pending, workspaceId])

  function report(result?: OpenSessionResult) {
    if (!result?.ok) return setNote(result ? result.error || 'Не удалось открыть сессию.' : '')
    useSessionStore.setState({ picker: false })
    const { warnings = [], openedIn } = result
    const moved = openedIn ? `Открыто в воркспейсе «${openedIn.workspaceName}» — там папка этой беседы.` : ''
    const text = [...new Set(warnings)].join(' · ') || moved
    setNote(text)
    // The conversation would lie beneath it.
    if (!text) useChromeStore.getState().setDrawer(null)
    if (openedIn) usePendingNotes.setState({ [openedIn.workspaceId]: text })
  }
  return { note, setNote, report }
}

/** The stored conversations of all agent programs, one row each. */
export function SessionsPanel({ workspace }: { workspace: Workspace }) {
  const [prefs, setPrefs] = useState(readSessionPrefs)
  const [query, setQuery] = useState('')
  const [menu, setMenu] = useState<{ row: SessionListRow; at: Anchor }>()
  const search = useRef<HTMLInputElement>(null)
  useClock()
  const list = useSessionList(workspace, prefs)
  const { note, setNote, report } = useNote(workspace.id)
  const { opening, asking, actions } = useOpening(workspace, report)

  const words = useMemo(() => searchWords(query), [query])
  const rows = useMemo(() => {
    const passes = (row: SessionListRow) => prefs.filter === 'all' || launchOf(row) === prefs.filter
    return pinnedFirst(findSessions(list.rows.filter(passes), words))
  }, [list.rows, prefs.filter, words])

  /** Another view starts at its top, without a cursor. */
  const view = [list.key, prefs.filter, query].join('\n')
  /** The row that the user has chosen by keys: it may move when agents work on. */
  const [chosen, choose] = useState<{ view: string; key: string }>()
  const cursor = chosen?.view === view ? rows.findIndex((row) => rowKey(row) === chosen.key) : -1

  useEffect(() => {
    void loadProviders()
    // The list of another workspace comes by itself, while the user writes elsewhere.
    if (document.activeElement?.closest('[data-side-drawer]')) search.current?.focus({ preventScroll: true })
    return () => useSessionStore.setState({ picker: false })
  }, [])

  function onPrefs(change: Partial<SessionPrefs>) {
    const next = { ...prefs, ...change }
    setPrefs(next)
    writeSessionPrefs(next)
  }

  function refreshWith(text: string) {
    setNote(text)
    void list.refresh()
  }

  function clearQuery() {
    setQuery('')
    search.current?.focus()
  }

  function onSearchKey(event: KeyboardEvent) {
    const step = CURSOR_STEPS[event.key]
    const next = step && rows[Math.min(Math.max(0, cursor + step), rows.length - 1)]
    if (next) choose({ view, key: rowKey(next) })
    else if (event.key === 'Escape' && query) clearQuery()
    else return
    event.preventDefault()
    event.stopPropagation()
  }

  function onPanelKey(event: KeyboardEvent) {
    if (letterOf(event) !== 'f' || !(event.ctrlKey || event.metaKey) || event.altKey) return
    event.preventDefault()
    search.current?.focus()
    search.current?.select()
  }

  const parts = { list, prefs, onPrefs }
  const first = rows[Math.max(0, cursor)]
  return (
    <section className="sessions" aria-label="Сессии" onKeyDown={onPanelKey}>
      {/* The list may have gone from under the pointer, which tells it nothing then. */}
      <header onPointerEnter={list.thaw}>
        <div className="sessions-search">
          <div
            {...tip('Ищет по заголовку, первой реплике, ветке и папке · ↑↓ — выбрать, Enter — открыть')}
            onFocus={undefined}
          >
            <Icon name="search" size={13} />
            <TextInput
              ref={search}
              label="Поиск по беседам: заголовок, первая реплика, ветка, папка"
              placeholder="Найти беседу"
              value={query}
              onChange={setQuery}
              onKeyDown={onSearchKey}
              onEnter={() => first && void actions.open(first)}
            />
            {query ? (
              <IconButton
                icon="close"
                size={12}
                label="Очистить (Esc)"
                aria-label="Очистить поиск"
                onClick={clearQuery}
              />
            ) : (
              list.entry && <small>{list.rows.length}</small>
            )}
          </div>
          <IconButton
            icon="refresh"
            label={list.loading ? 'Обновляется…' : 'Обновить список'}
            aria-label="Обновить список"
            aria-busy={list.loading}
            onClick={() => refreshWith('')}
          />
        </div>
        <Filters {...parts} workspace={workspace} />
        <Notes list={list} note={note} />
      </header>
      {rows.length === 0 ? (
        <NoRows {...parts} query={query.trim()} />
      ) : (
        <SessionList key={view} rows={rows} cursor={cursor} onPointerEnter={list.freeze} onPointerLeave={list.thaw}>
          {(row, index, two) => (
            <SessionRow
              row={row}
              when={shortWhen(sessionWhen(row))}
              two={two}
              open={workspace.panes.some(holds(row))}
              openingAt={opening[rowKey(row)]}
              selected={index === cursor}
              showCwd={!prefs.onlyHere}
              words={words}
              asking={asking?.key === rowKey(row) ? asking : undefined}
              actions={actions}
              onMenu={setMenu}
            />
          )}
        </SessionList>
      )}
      {rows.length > 0 && words.length > 0 && prefs.onlyHere && (
        <footer>
          Нет нужной? <SearchEverywhere onPrefs={onPrefs} />
        </footer>
      )}
      {menu && (
        <RowMenu
          key={rowKey(menu.row)}
          {...menu}
          onOpen={actions.open}
          onDone={refreshWith}
          onClose={() => setMenu(undefined)}
        />
      )}
    </section>
  )
}
