// Strips in the flow of the pane: the web page would cover whatever floats.

import { type FormEvent, useState } from 'react'
import { AIMED_CLICKS_ONLY, Button, TextInput, tip } from '#pages/kit/ui'
import type { AuthPrompt, BrowserPaneState } from '#shared/browser'
import { HelpBanner } from './agents/help-banner.tsx'
import { PicksStrip } from './agents/picks-strip.tsx'
import { LocalPrompt } from './local-prompt.tsx'
import { SavePrompt } from './logins/index.ts'

function AuthStrip({ paneId, prompt }: { paneId: string; prompt: AuthPrompt }) {
  const { id, host, realm, proxy, savedUser } = prompt
  const [username, setUsername] = useState('')
  const [password, setPassword] = useState('')

  function submit(event: FormEvent) {
    event.preventDefault()
    yelto.browserAuthSubmit(paneId, id, { username, password })
  }

  return (
    <form className="browser-strip browser-auth" aria-label="Вход на сайт" autoComplete="off" onSubmit={submit}>
      <p>
        🔑 {proxy ? 'Прокси' : 'Сайт'} <b>{host}</b> просит войти{realm && ` («${realm}»)`}
      </p>
      <TextInput value={username} label="Логин" placeholder="Логин" onChange={setUsername} />
      <TextInput value={password} label="Пароль" placeholder="Пароль" type="password" onChange={setPassword} />
      <Button type="submit" kind="primary">
        Войти
      </Button>
      {savedUser && (
        <Button
          {...tip('Подставить сохранённый пароль (сюда он не приходит)')}
          onClick={() => yelto.browserAuthSubmit(paneId, id, { useSaved: true })}
        >
          Войти как {savedUser}
        </Button>
      )}
      <Button onClick={() => yelto.browserAuthCancel(paneId, id)}>Отмена</Button>
    </form>
  )
}

const Note = ({ text, onHide }: { text: string; onHide(): void }) => (
  <div role="status">
    <button type="button" className="browser-strip browser-note" {...tip('Скрыть')} onClick={onHide}>
      {text}
    </button>
  </div>
)

/** Hidden, it stays so for as long as the pane has this very notice. */
function PaneNotice({ text }: { text: string }) {
  const [hidden, setHidden] = useState(false)
  return !hidden && <Note text={text} onHide={() => setHidden(true)} />
}

interface BannersProps {
  state: BrowserPaneState
  /** The outcome of something that the user just did. */
  flash?: string
  flashNote(text: string | undefined, ms?: number): void
}

export function Banners({ state, flash, flashNote }: BannersProps) {
  const { paneId, tabs, activeTabId, humanRequest, savePrompt, authPrompt, localPrompt, notice } = state
  return (
    <div className="browser-banners" {...AIMED_CLICKS_ONLY}>
      <PicksStrip state={state} flashNote={flashNote} />
      {humanRequest && <HelpBanner paneId={paneId} tabs={tabs} activeTabId={activeTabId} request={humanRequest} />}
      {savePrompt && <SavePrompt key={savePrompt.id} paneId={paneId} prompt={savePrompt} />}
      {authPrompt && <AuthStrip key={authPrompt.id} paneId={paneId} prompt={authPrompt} />}
      {localPrompt && <LocalPrompt key={localPrompt} paneId={paneId} site={localPrompt} />}
      {flash && <Note text={flash} onHide={() => flashNote(undefined)} />}
      {notice && <PaneNotice key={notice} text={notice} />}
    </div>
  )
}
