import { Button, tip } from '#pages/kit/ui'
import { Offer } from './offer.tsx'

/** The site's request has failed already; an answer holds for the next one. */
export function LocalPrompt({ paneId, site }: { paneId: string; site: string }) {
  const answer = (given: 'allow' | 'never' | 'later') => () => yelto.browserLocalAnswer?.(paneId, given)
  return (
    <Offer
      label="Доступ к локальной сети"
      hintText="Разрешайте, если он работает с программой или прибором рядом с вами, и повторите действие на странице."
      answers={
        <>
          <Button onClick={answer('allow')}>Разрешить</Button>
          <Button onClick={answer('later')}>Не сейчас</Button>
          <Button
            kind="quiet"
            {...tip('Больше не спрашивать для этого сайта (отменить можно в настройках)')}
            onClick={answer('never')}
          >
            Никогда
          </Button>
        </>
      }
    >
      🔌 Сайт <b>{site}</b> хочет обращаться к программам на этом компьютере и к устройствам вашей сети.
    </Offer>
  )
}
