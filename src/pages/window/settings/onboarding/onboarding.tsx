import { useEffect, useRef, useState } from 'react'
import { createPortal } from 'react-dom'
import { Icon } from '#pages/kit/icons'
import { DEFAULT_THEME, themeVars } from '#pages/kit/themes'
import { Button, useModalDialog } from '#pages/kit/ui'
import { twoDigits } from '#shared/base'
import { FeaturesStep } from './features-step.tsx'
import { Mark } from './mark.tsx'
import { ProjectStep } from './project-step.tsx'
import { useFirstProject } from './use-first-project.ts'
import { usePrograms } from './use-programs.ts'
import { WelcomeStep } from './welcome-step.tsx'
import './onboarding.css'

const STEPS = ['Знакомство', 'Возможности', 'Первый проект']
const LAST = STEPS.length - 1

interface OnboardingProps {
  /** The user knows the rest. */
  startsAtPrograms?: boolean
  onDone(): void
}

/** The first minutes: what this is, what is installed, and the first project. Dark in every theme. */
export function Onboarding({ startsAtPrograms, onDone }: OnboardingProps) {
  const [step, setStep] = useState(startsAtPrograms ? LAST : 0)
  const programs = usePrograms()
  const project = useFirstProject(programs.value, onDone)
  const { picking } = project
  const finish = () => picking || onDone()
  const dialog = useModalDialog(finish)
  const content = useRef<HTMLElement>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: each step begins at its heading
  useEffect(() => {
    content.current?.querySelector<HTMLElement>('h1')?.focus({ preventScroll: true })
  }, [step])

  return createPortal(
    <div
      ref={dialog}
      className="onboarding own-theme"
      role="dialog"
      aria-modal="true"
      aria-label="Знакомство с YeltoCode"
      style={themeVars(DEFAULT_THEME)}
    >
      <header>
        <Mark size={24} />
        <strong>YeltoCode</strong>
        <Button kind="quiet" className="onboarding-link" disabled={picking} onClick={finish}>
          {startsAtPrograms ? 'Закрыть' : 'Пропустить знакомство'}
          <Icon name="arrow-right" />
        </Button>
      </header>
      <main key={step} ref={content}>
        {step === 0 && <WelcomeStep onNext={() => setStep(1)} onProject={() => setStep(LAST)} />}
        {step === 1 && <FeaturesStep onNext={() => setStep(LAST)} />}
        {step === LAST && <ProjectStep programs={programs} project={project} onSkip={finish} />}
      </main>
      <footer>
        <span>
          {step > 0 && (
            <Button kind="quiet" className="onboarding-link" disabled={picking} onClick={() => setStep(step - 1)}>
              <Icon name="arrow-left" />
              Назад
            </Button>
          )}
        </span>
        <nav aria-label="Шаги">
          {STEPS.map((name, index) => (
            <button
              key={name}
              type="button"
              className="onboarding-dot"
              aria-label={`${index + 1}. ${name}`}
              aria-current={index === step ? 'step' : undefined}
              disabled={picking}
              onClick={() => setStep(index)}
            />
          ))}
        </nav>
        <span className="onboarding-count">
          <strong>{twoDigits(step + 1)}</strong> / {twoDigits(STEPS.length)}
        </span>
      </footer>
    </div>,
    document.body,
  )
}
