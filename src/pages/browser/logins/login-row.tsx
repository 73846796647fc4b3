import { Button, IconButton, tip } from '#pages/kit/ui'
import type { BrowserProfile, SavedLoginView } from '#shared/browser'
import { ProfileDot } from '../profiles.tsx'
import { NO_USERNAME, withoutScheme } from './texts.ts'

interface LoginRowProps {
  login: SavedLoginView
  profile: BrowserProfile | undefined
  profileName: string
  /** The password, while it is shown. */
  revealed: string | undefined
  /** The login's deletion waits for a confirmation. */
  asking: boolean
  busy: boolean
  onReveal(): void
  onEdit(): void
  onAsk(asking: boolean): void
  onDelete(): void
}

const summaryOf = ({ empty, note, timesUsed }: SavedLoginView) =>
  [empty ? 'пароль не сохранён' : '••••••••', note, timesUsed && `входов: ${timesUsed}`].filter(Boolean).join(' · ')

export function LoginRow(props: LoginRowProps) {
  const { login, profile, profileName, revealed, asking, busy, onReveal, onEdit, onAsk, onDelete } = props
  const name = `${withoutScheme(login.origin)} · ${login.username || NO_USERNAME}`
  const hidden = revealed === undefined
  return (
    <li className="logins-row" aria-label={name}>
      <span className="logins-actions" {...tip(`Профиль: ${profileName}`)}>
        <ProfileDot profile={profile} />
      </span>
      <div className="logins-text">
        <p>{name}</p>
        <p className="ui-hint">
          {hidden ? summaryOf(login) : revealed ? <code>{revealed}</code> : '(пароль не сохранён)'}
        </p>
      </div>
      <div className="logins-actions">
        <IconButton
          icon={hidden ? 'eye' : 'eyeOff'}
          label={hidden ? 'Показать пароль' : 'Скрыть пароль'}
          onClick={onReveal}
        />
        <IconButton icon="edit" label="Изменить" disabled={busy} onClick={onEdit} />
        {asking ? (
          <>
            <Button kind="danger" disabled={busy} onClick={onDelete}>
              Удалить
            </Button>
            <Button autoFocus disabled={busy} onClick={() => onAsk(false)}>
              Отмена
            </Button>
          </>
        ) : (
          <IconButton icon="trash" label="Удалить запись" onClick={() => onAsk(true)} />
        )}
      </div>
    </li>
  )
}
