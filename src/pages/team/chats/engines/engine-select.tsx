import { Icon } from '#pages/kit/icons'
import { knows } from '#pages/kit/system'
import { useMarkedPrograms } from '#pages/model/programs'
import { CHAT_ENGINES, type ChatEngineId, normalizeChatEngine } from '#shared/programs/chats'
import { HARNESS_CAPS } from '#shared/programs/harness'
import { ChipSelect } from './chip-select.tsx'

interface EngineSelectProps {
  value: ChatEngineId
  onChange(engine: ChatEngineId): void
  disabled?: boolean
  /** Without the program's mark, where that stands beside it. */
  bare?: boolean
}

const ENGINES = CHAT_ENGINES.map((engine) => ({ value: engine, label: HARNESS_CAPS[engine].label }))

export const EngineSelect = ({ value, onChange, disabled, bare }: EngineSelectProps) => (
  <ChipSelect
    label="Движок беседы"
    title="Движок беседы"
    sign={!bare && <Icon name={value} size={13} />}
    value={HARNESS_CAPS[value].label}
    current={value}
    items={useMarkedPrograms(ENGINES).map((engine) => ({
      ...engine,
      disabled: engine.value === 'opencode' && !knows('openCodeConnection'),
    }))}
    disabled={disabled}
    onPick={(picked) => onChange(normalizeChatEngine(picked))}
  />
)
