import { record } from '#pages/kit/system'
import { Button, tip } from '#pages/kit/ui'
import type { SaveOffer } from '#shared/browser'
import { Offer } from '../offer.tsx'
import { withoutScheme } from './texts.ts'

const logFailure = (error: unknown) => console.error('[browser] ответ о сохранении пароля не принят:', error)

/** The offer to save a password. It stays until the pane's next state comes without it. */
export function SavePrompt({
  paneId,
  prompt: { id, origin, username, update },
}: {
  paneId: string
  prompt: SaveOffer
}) {
  const verb = update ? 'Обновить' : 'Сохранить'
  const dismiss = (never: boolean) => yelto.browserDismissPrompt(paneId, id, never).catch(logFailure)
  async function save() {
    const saved = await yelto.browserSavePrompt(paneId, id).catch(logFailure)
    if (saved) record('browser_password_saved')
  }
  return (
    <Offer
      label="Сохранить пароль"
      hintText="Пароль ляжет в настройки YeltoCode зашифрованным. Агент сможет входить им сам, не видя самого пароля."
      answers={
        <>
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
        </>
      }
    >
      🔐 {verb} пароль для <b>{withoutScheme(origin)}</b>
      {username && ` (${username})`}?
    </Offer>
  )
}
