import { record } from '#pages/kit/system'
import { Button, Hint, tip } from '#pages/kit/ui'
import type { SaveOffer } from '#shared/browser'
import { withoutScheme } from './texts.ts'
import './logins.css'

const logFailure = (error: unknown) => console.error('[browser] ответ о сохранении пароля не принят:', error)

/** It stays until the pane's next state comes without the offer. */
export function SavePrompt({ paneId, prompt: { origin, username, update } }: { paneId: string; prompt: SaveOffer }) {
  const verb = update ? 'Обновить' : 'Сохранить'
  const dismiss = (never: boolean) => yelto.browserDismissPrompt?.(paneId, never).catch(logFailure)
  function save() {
    yelto.browserSavePrompt?.(paneId).catch(logFailure)
    record('browser_password_saved')
  }
  return (
    <div className="browser-strip logins-offer" role="dialog" aria-label="Сохранить пароль">
      <div className="logins-text">
        <p>
          🔐 {verb} пароль для <b>{withoutScheme(origin)}</b>
          {username && ` (${username})`}?
        </p>
        <Hint>
          Пароль ляжет в настройки YeltoCode зашифрованным. Агент сможет входить им сам, не видя самого пароля.
        </Hint>
      </div>
      <div className="logins-actions">
        <Button kind="primary" onClick={save}>
          {verb}
        </Button>
        <Button onClick={() => dismiss(false)}>Не сейчас</Button>
        <Button
          kind="quiet"
          {...tip('Больше не предлагать для этого сайта (отменить можно в настройках)')}
          onClick={() => dismiss(true)}
        >
          Никогда
        </Button>
      </div>
    </div>
  )
}
