import { useCallback, useState } from 'react'
import { Icon } from '#pages/kit/icons'
import { isPopoutWindow } from '#pages/kit/system'
import { type Anchor, Button, ListEmpty, ListHeading, ListItem, ListPopover, tip, useLoad } from '#pages/kit/ui'
import { openSettings } from '#pages/model/modes'
import { messageOf } from '#shared/base'
import type { SavedLoginView } from '#shared/browser'
import { fillOutcome, NO_USERNAME } from './texts.ts'
import './logins.css'

const TITLE = 'Сохранённые входы'

interface LoginMenuProps {
  anchor: Anchor
  paneId: string
  onClose(): void
  /** Gets one line that tells how the fill went. */
  onDone(outcome: string): void
}

async function loginsOf(paneId: string): Promise<SavedLoginView[]> {
  try {
    return (await yelto.browserPaneLogins(paneId)) ?? []
  } catch (error) {
    console.error('[browser] не удалось получить сохранённые входы:', error)
    throw error
  }
}

export function LoginMenu({ anchor, paneId, onClose, onDone }: LoginMenuProps) {
  const { value: logins, error } = useLoad(useCallback(() => loginsOf(paneId), [paneId]))
  const [busy, setBusy] = useState(false)
  const only = logins?.length === 1 ? logins[0] : undefined

  async function fill(username: string, submit: boolean) {
    setBusy(true)
    try {
      onDone(fillOutcome(await yelto.browserFillLogin(paneId, { username, submit })))
    } catch (error) {
      onDone(`Не удалось подставить вход: ${messageOf(error)}`)
    }
  }
  const fills = ({ username }: SavedLoginView, submit: boolean, title: string) => ({
    role: 'menuitem',
    disabled: busy,
    onClick: () => fill(username, submit),
    ...tip(title),
  })

  // The window of a single workspace has no settings screen.
  const settings = !isPopoutWindow()
  return (
    <ListPopover at={anchor} role="menu" label={TITLE} align="end" backdrop className="logins-menu" onClose={onClose}>
      <ListHeading>{TITLE}</ListHeading>
      {!logins?.length && <ListEmpty>{error || (logins ? '— ничего не подходит —' : 'Загружаем…')}</ListEmpty>}
      {logins?.map((login) => (
        <div key={login.id} className="logins-choice">
          <ListItem
            sign={<span className="logins-sign">🔑</span>}
            label={login.username || NO_USERNAME}
            {...fills(login, true, `Подставить логин и пароль (${login.origin}) и нажать «Войти»`)}
          />
          {!only && (
            <Button
              size="small"
              {...fills(login, false, `Заполнить поля для ${login.username || 'этого входа'}, но не отправлять форму`)}
            >
              заполнить
            </Button>
          )}
        </div>
      ))}
      {!!logins?.length && (only || settings) && <hr />}
      {only && (
        <ListItem
          sign={<Icon name="edit" />}
          label="Только заполнить, не входить"
          {...fills(only, false, 'Заполнить поля, но не отправлять форму')}
        />
      )}
      {settings && (
        <ListItem
          role="menuitem"
          sign={<Icon name="gear" />}
          label="Все пароли…"
          onClick={() => {
            onClose()
            openSettings('browser')
          }}
        />
      )}
    </ListPopover>
  )
}
