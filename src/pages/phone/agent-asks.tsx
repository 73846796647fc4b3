import { Button } from '#pages/kit/ui'
import type { PhoneHumanRequest } from '#shared/phone'

/** What an agent needs a person for: a passcode, a face, a code from a message. */
export const AgentAsks = ({ request: { id, reason } }: { request: PhoneHumanRequest }) => (
  <div className="phone-asks" role="alert">
    <p>
      <b>Агент просит:</b> {reason}
    </p>
    <div className="phone-answers">
      <Button kind="primary" onClick={() => void yelto.phoneHumanResolve(id, true)}>
        Готово
      </Button>
      <Button onClick={() => void yelto.phoneHumanResolve(id, false)}>Не могу</Button>
    </div>
  </div>
)
