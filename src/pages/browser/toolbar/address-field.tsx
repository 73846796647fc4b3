import { useLayoutEffect, useRef, useState } from 'react'
import { comboHint } from '#pages/kit/hotkeys'
import { record } from '#pages/kit/system'
import { TextInput, tip } from '#pages/kit/ui'
import { browserStateOf } from '#pages/model/browser'
import { cut } from '#shared/base'
import { type BrowserTabView, MAX_TABS, readableUrl } from '#shared/browser'
import { readableLetters, splitUrl } from '../address.ts'
import { KEEPS_FOCUS } from '../keys.ts'

const PROMPT = 'Адрес или поиск'
/** What is longer is a picture, and would hold up the window for seconds. */
const EDITED_LENGTH = 32_000

interface Edit {
  /** Until something is typed the field follows the tab: the address of a new one comes after the key that opened it. */
  draft?: string
  /** The tab over which the user types. */
  tabId?: string
}

/** The address field's edit mode. */
export function useAddress(paneId: string) {
  const [edit, setEdit] = useState<Edit>()
  /** Grows whenever the field is to take the keyboard. */
  const [asked, setAsked] = useState(0)

  function beginEdit() {
    setEdit((now) => now ?? {})
    setAsked((count) => count + 1)
  }
  function backToPage() {
    setEdit(undefined)
    yelto.browserFocusPage(paneId)
  }

  return {
    edit,
    asked,
    setEdit,
    type: (draft: string) => setEdit((now) => ({ draft, tabId: now?.tabId ?? browserStateOf(paneId)?.activeTabId })),
    beginEdit,
    backToPage,
    openNewTab() {
      yelto.browserOpenTab(paneId)
      // Refused, and the pane says why: an address that is typed now would lead the present page away.
      if ((browserStateOf(paneId)?.tabs.length ?? 0) >= MAX_TABS) return
      setEdit({ draft: '' })
      beginEdit()
    },
    submit(typed: string) {
      if (!typed.trim()) return setEdit(undefined)
      // The tab may have closed itself, and the one that is there now is to stay where it is.
      const isThere = !edit?.tabId || browserStateOf(paneId)?.tabs.some(({ id }) => id === edit.tabId)
      if (!isThere) yelto.browserOpenTab(paneId)
      yelto.browserNavigate(paneId, typed.trim())
      record('browser_navigate')
      backToPage()
    },
  }
}

export type Address = ReturnType<typeof useAddress>

function Editor({
  address: { edit, asked, setEdit, type, submit, backToPage },
  url,
}: {
  address: Address
  url: string
}) {
  const input = useRef<HTMLInputElement>(null)
  const draft = edit?.draft

  // biome-ignore lint/correctness/useExhaustiveDependencies: each request selects the text anew
  useLayoutEffect(() => {
    input.current?.focus()
    input.current?.select()
  }, [asked])
  // biome-ignore lint/correctness/useExhaustiveDependencies: an address that came by itself is selected like the first
  useLayoutEffect(() => {
    if (edit?.draft === undefined) input.current?.select()
  }, [url])

  return (
    <TextInput
      ref={input}
      value={draft ?? cut(url, EDITED_LENGTH)}
      label={PROMPT}
      placeholder={PROMPT}
      onChange={type}
      onEnter={() => submit(draft ?? url)}
      // The user may have gone to another program to copy the address.
      onBlur={() => document.hasFocus() && setEdit(undefined)}
      onKeyDown={(event) => {
        if (event.key !== 'Escape') return
        event.stopPropagation()
        backToPage()
      }}
    />
  )
}

function Shown({ url, onEdit }: { url: string; onEdit(): void }) {
  const { origin, rest, insecure } = splitUrl(url)
  return (
    <button
      type="button"
      className="browser-url"
      {...tip(`${url || PROMPT}\nКлик или ${comboHint('Ctrl+L')} — ввести адрес`)}
      onClick={onEdit}
    >
      {insecure && (
        <span className="browser-insecure" {...tip('Соединение без шифрования (http)')}>
          не защищено
        </span>
      )}
      <span className="browser-url-host">{readableLetters(origin)}</span>
      <span className="browser-url-rest">{url ? readableLetters(rest) : PROMPT}</span>
    </button>
  )
}

export function AddressField({ paneId, tab, address }: { paneId: string; tab?: BrowserTabView; address: Address }) {
  const { url = '', zoom = 100, loading } = tab ?? {}
  const zoomLabel = `Масштаб ${zoom} % — клик вернёт 100 % (${comboHint('Ctrl+0')})`
  function resetZoom() {
    yelto.browserZoom(paneId, 'reset')
    address.backToPage()
  }
  return (
    <div className="browser-address">
      {address.edit ? (
        <Editor address={address} url={url} />
      ) : (
        <Shown url={readableUrl(url)} onEdit={address.beginEdit} />
      )}
      {!address.edit && zoom !== 100 && (
        <button
          type="button"
          className="browser-zoom"
          aria-label={zoomLabel}
          {...tip(zoomLabel)}
          {...KEEPS_FOCUS}
          onClick={resetZoom}
        >
          {zoom}%
        </button>
      )}
      {loading && <span className="browser-progress" />}
    </div>
  )
}
