import type { ReactNode } from 'react'
import { EngineLogo, Icon, type IconName } from '#pages/kit/icons'
import { Button } from '#pages/kit/ui'
import { Mark } from './mark.tsx'
import { StepText } from './step.tsx'

interface WelcomeStepProps {
  onNext(): void
  onProject(): void
}

export const WelcomeStep = ({ onNext, onProject }: WelcomeStepProps) => (
  <div className="onboarding-step">
    <AgentOrbit />
    <StepText
      line="ВАШИ ИДЕИ. ВАШИ АГЕНТЫ."
      heading={['Ваш мир.', 'Ваш йелткодинг.']}
      description={['Любимые ИИ-агенты, голос и браузер.', 'В одном пространстве, где идеи становятся проектами.']}
    />
    <div className="onboarding-buttons">
      <Button kind="primary" size="large" onClick={onNext}>
        Начать знакомство
        <Icon name="arrow-right" />
      </Button>
      <Button size="large" onClick={onProject}>
        Сразу к проекту
      </Button>
    </div>
    <small>Claude · Codex · OpenCode и другие</small>
  </div>
)

const SIGN = 20
const icon = (name: IconName) => <Icon name={name} size={SIGN} />

const MARKS: readonly { name: string; tint: string; sign: ReactNode }[] = [
  { name: 'Claude', tint: '#dc9278', sign: icon('claude') },
  { name: 'Codex', tint: '#eeeef4', sign: icon('codex') },
  { name: 'Gemini', tint: '#86aaff', sign: <EngineLogo name="gemini" size={SIGN} /> },
  { name: 'Терминал', tint: '#a4adb9', sign: icon('terminal') },
  { name: 'OpenCode', tint: '#eeeef4', sign: icon('opencode') },
  { name: 'GitHub Copilot', tint: '#c6b5f8', sign: <EngineLogo name="copilot" size={SIGN} /> },
  { name: 'Голосовой ввод', tint: '#96c9ba', sign: icon('mic') },
  { name: 'Cursor', tint: '#eeeef4', sign: <EngineLogo name="cursor-agent" size={SIGN} /> },
]

const RADIUS = 41
const FIRST_ANGLE = -112.5
const DELAY_MS = 70

/** Where a mark stands on the picture, in percent of its side. */
function place(index: number) {
  const angle = ((index * 360) / MARKS.length + FIRST_ANGLE) * (Math.PI / 180)
  return { left: `${50 + RADIUS * Math.cos(angle)}%`, top: `${50 + RADIUS * Math.sin(angle)}%` }
}

const AgentOrbit = () => (
  <div className="orbit" aria-hidden="true">
    <Mark size={56} />
    {MARKS.map(({ name, tint, sign }, index) => (
      <span key={name} style={{ ...place(index), color: tint, animationDelay: `${index * DELAY_MS}ms` }}>
        {sign}
      </span>
    ))}
  </div>
)
