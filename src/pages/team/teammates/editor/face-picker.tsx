import { type ReactNode, useId } from 'react'
import { Chip } from '#pages/kit/ui'
import { FACE_EYES, FACE_SHAPES, type AgentFace as Face } from '#shared/team/teammates'
import { AgentFace } from '../face/agent-face.tsx'
import { EYES_TITLES, FACE_COLORS, SHAPE_TITLES } from '../face/faces.ts'

interface ChoiceProps<T extends string> {
  label: string
  values: readonly T[]
  current: string
  titleOf(value: T): string
  draw(value: T): ReactNode
  onPick(value: T): void
}

function Choice<T extends string>({ label, values, current, titleOf, draw, onPick }: ChoiceProps<T>) {
  const group = useId()
  return (
    <div className="face-choice" role="radiogroup" aria-label={label}>
      <small>{label}</small>
      {values.map((value) => (
        <Chip
          key={value}
          name={group}
          checked={value === current}
          label={titleOf(value)}
          onChange={() => onPick(value)}
        >
          {draw(value)}
        </Chip>
      ))}
    </div>
  )
}

export const FacePicker = ({ face, onChange }: { face: Face; onChange(face: Face): void }) => (
  <div className="face-picker">
    <AgentFace face={face} size={56} />
    <div>
      <Choice
        label="Форма"
        values={FACE_SHAPES}
        current={face.shape}
        titleOf={(shape) => SHAPE_TITLES[shape]}
        draw={(shape) => <AgentFace face={{ ...face, shape }} size={22} />}
        onPick={(shape) => onChange({ ...face, shape })}
      />
      <Choice
        label="Глаза"
        values={FACE_EYES}
        current={face.eyes}
        titleOf={(eyes) => EYES_TITLES[eyes]}
        draw={(eyes) => <AgentFace face={{ ...face, eyes }} size={22} />}
        onPick={(eyes) => onChange({ ...face, eyes })}
      />
      <Choice
        label="Цвет"
        values={FACE_COLORS}
        current={face.color}
        titleOf={(color) => color}
        draw={(color) => <i style={{ background: color }} />}
        onPick={(color) => onChange({ ...face, color })}
      />
    </div>
  </div>
)
