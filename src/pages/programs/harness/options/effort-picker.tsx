import { type Option, tip } from '#pages/kit/ui'
import { EFFORTS, effortIndex } from '#pages/model/agent-options'
import './effort-picker.css'

export interface EffortPickerProps {
  value: string | undefined
  onChange(value: string): void
  steps?: readonly Option[]
}

export function EffortPicker({ value, onChange, steps = EFFORTS }: EffortPickerProps) {
  const current = effortIndex(value, steps)
  const hint =
    current === 0
      ? 'Усилия: авто (как в настройках). Клик по столбику — задать уровень'
      : `Усилия: ${steps[current]?.title}. Клик по этому же столбику — вернуть «авто»`
  return (
    <fieldset className="effort-picker" aria-label={hint}>
      {steps.slice(1).map((step, index) => {
        const place = index + 1
        return (
          <button
            key={step.value}
            type="button"
            aria-label={`Усилия: ${step.label}`}
            aria-pressed={place === current}
            data-lit={current >= place || undefined}
            {...tip(step.title ?? step.label)}
            onClick={() => onChange(place === current ? '' : step.value)}
          >
            <i style={{ height: 5 + 3 * place }} />
          </button>
        )
      })}
    </fieldset>
  )
}
