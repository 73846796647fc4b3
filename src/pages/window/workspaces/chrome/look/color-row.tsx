import { Icon } from '#pages/kit/icons'
import { tip } from '#pages/kit/ui'

const WS_PALETTE = [
  '#e06c75',
  '#e5924f',
  '#e5c07b',
  '#98c379',
  '#56b6c2',
  '#61afef',
  '#8a7ff0',
  '#c678dd',
  '#f08ab0',
  '#8d97a8',
]

/** Where the system's colour chooser starts without a colour. */
const FIRST_CUSTOM = '#61afef'

interface Props {
  label: string
  hint: string
  value: string | undefined
  /** The empty text stands for the theme's colour. */
  onPickColor(color: string): void
}

export function ColorRow({ label, hint, value = '', onPickColor }: Props) {
  const current = value.toLowerCase()
  const custom = current !== '' && !WS_PALETTE.includes(current)
  return (
    <fieldset className="color-row">
      <legend {...tip(hint)}>{label}</legend>
      <button
        type="button"
        className="swatch"
        aria-label="Как в теме"
        aria-pressed={!current}
        {...tip('Как в теме')}
        onClick={() => onPickColor('')}
      >
        <Icon name="close" size={10} />
      </button>
      {WS_PALETTE.map((color) => (
        <button
          key={color}
          type="button"
          className="swatch"
          style={{ background: color }}
          aria-label={color}
          aria-pressed={color === current}
          {...tip(color)}
          onClick={() => onPickColor(color)}
        />
      ))}
      <label
        className="swatch swatch-custom"
        style={custom ? { background: current } : undefined}
        data-chosen={custom || undefined}
        {...tip('Свой цвет')}
      >
        <input
          type="color"
          aria-label="Свой цвет"
          value={current || FIRST_CUSTOM}
          onChange={({ target }) => onPickColor(target.value)}
        />
      </label>
    </fieldset>
  )
}
