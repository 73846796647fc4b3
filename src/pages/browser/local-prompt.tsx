import { useState } from 'react'
import { Button, tip } from '#pages/kit/ui'
import { Offer } from './offer.tsx'

/** The site's request has failed already; an answer holds for the next one. */
export function LocalPrompt({ paneId, site }: { paneId: string; site: string }) {
  // The question goes once the browser lets the site through, which takes a moment.
  const [answered, setAnswered] = useState(false)
  const answer = (given: 'allow' | 'never' | 'later') => ({
    disabled: answered,
    onClick() {
      setAnswered(true)
      yelto.browserLocalAnswer(paneId, site, given)
    },
  })
  return (
    <Offer
      label="Доступ к локальной сети"
      hintText="Разрешайте, если он работает с программой или прибором рядом с вами, и повторите действие на странице."
      answers={
        <>
          <Button {...answer('allow')}>Разрешить</Button>
          <Button {...answer('later')}>Не сейчас</Button>
          <Button
            kind="quiet"
            {...tip('Больше не спрашивать для этого сайта (отменить можно в настройках)')}
            {...answer('never')}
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
