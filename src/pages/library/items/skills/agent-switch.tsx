import { tip } from '#pages/kit/ui'
import { programOptions } from '#shared/programs/harness'

export const SKILL_AGENTS = programOptions('skillsReach', 'short')

/** What a click on the switch does. */
export const switchHint = (on: boolean, agentName: string): string =>
  `${on ? 'Скрыть от' : 'Показать для'} ${agentName}`

interface AgentSwitchProps {
  agentName: string
  /** Whose skill it is, for screen readers. */
  of: string
  on: boolean
  hint: string
  disabled: boolean
  /** This switch is being changed. */
  pending: boolean
  onChange(on: boolean): void
}

/** Whether an agent program sees a skill. */
export const AgentSwitch = ({ agentName, of, on, hint, disabled, pending, onChange }: AgentSwitchProps) => (
  <label className="ui-toggle" data-disabled={disabled || undefined} {...tip(hint)}>
    <input
      type="checkbox"
      role="switch"
      checked={on}
      aria-checked={on}
      disabled={disabled}
      aria-label={`${agentName}: ${of}`}
      onChange={() => onChange(!on)}
    />
    <span>
      {agentName}
      {pending && '…'}
    </span>
  </label>
)
