import { AIMED_CLICKS_ONLY, Button } from '#pages/kit/ui'
import type { PhoneHumanRequest } from '#shared/phone'

interface AgentAsksProps {
  request: PhoneHumanRequest
  /** Its name, when it is not the phone that the pane shows. */
  phone: string | undefined
  onShow(): void
}

/** What an agent needs a person for: a passcode, a face, a code from a message. */
export const AgentAsks = ({ request: { id, reason }, phone, onShow }: AgentAsksProps) => (
  <div className="phone-asks" role="alert">
    <p>
      <b>{phone ? `Агент просит на телефоне «${phone}»:` : 'Агент просит:'}</b> {reason}
    </p>
    <div className="phone-answers" {...AIMED_CLICKS_ONLY}>
      <Button kind="primary" onClick={() => void yelto.phoneHumanResolve(id, true)}>
        Готово
      </Button>
      <Button onClick={() => void yelto.phoneHumanResolve(id, false)}>Не могу</Button>
      {phone && (
        <Button kind="quiet" onClick={onShow}>
          Показать этот телефон
        </Button>
      )}
    </div>
  </div>
)
