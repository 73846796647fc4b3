import { Icon, type IconName } from '#pages/kit/icons'
import { Button } from '#pages/kit/ui'
import { Lines, StepText } from './step.tsx'
import { WorkspacePreview } from './workspace-preview.tsx'

const FEATURES: readonly { icon: IconName; title: string; text: readonly string[] }[] = [
  { icon: 'canvas', title: 'Свободный холст', text: ['Расположите агентов так,', 'как удобно вам.'] },
  { icon: 'mic', title: 'Мысли голосом', text: ['Диктуйте задачи прямо', 'в панель агента.'] },
  { icon: 'browser', title: 'Результат рядом', text: ['Открывайте свой сайт', 'во встроенном браузере.'] },
]

export const FeaturesStep = ({ onNext }: { onNext(): void }) => (
  <div className="onboarding-step">
    <StepText
      line="МЕНЬШЕ ПЕРЕКЛЮЧЕНИЙ. БОЛЬШЕ ПОТОКА."
      heading={['Всё для идеи.', 'Прямо перед вами.']}
      description={['Дайте задачу агенту, следите за работой и смотрите результат рядом.']}
    />
    <WorkspacePreview />
    <ul className="onboarding-features">
      {FEATURES.map(({ icon, title, text }) => (
        <li key={title}>
          <Icon name={icon} size={18} />
          <strong>{title}</strong>
          <span>
            <Lines text={text} />
          </span>
        </li>
      ))}
    </ul>
    <Button kind="primary" size="large" onClick={onNext}>
      Создать первый проект
      <Icon name="arrow-right" />
    </Button>
  </div>
)
