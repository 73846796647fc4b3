import { type ComponentType, useState } from 'react'
import type { IconName } from '#pages/kit/icons'
import { lazyView, type MenuItem } from '#pages/kit/ui'
import type { PaneToolProps } from './tool-props.ts'

/** An entry of the "⋯" menu that opens a view over the pane or, in the flow of its bars, above the web page. */
interface PaneTool {
  icon: IconName
  label: string
  /** While the view is open, where it leaves the menu in reach. */
  openLabel?: string
  needsFolder?: boolean
  View: ComponentType<PaneToolProps>
}

const PANE_TOOLS: readonly PaneTool[] = [
  {
    icon: 'edit',
    label: 'Визуальные замечания',
    needsFolder: true,
    View: lazyView(async () => (await import('./design/design-review.tsx')).DesignReview),
  },
  {
    icon: 'sparkle',
    label: 'Быстрый браузер — локальная модель',
    openLabel: 'Скрыть быстрый браузер',
    View: lazyView(async () => (await import('./runs/run-panel.tsx')).RunPanel),
  },
  {
    icon: 'check',
    label: 'Проверки приложения',
    View: lazyView(async () => (await import('./checks/browser-checks.tsx')).BrowserChecks),
  },
]

export function usePaneTools(root: string) {
  const [open, setOpen] = useState<readonly PaneTool[]>([])
  const toggle = (tool: PaneTool) =>
    setOpen((tools) => (tools.includes(tool) ? tools.filter((other) => other !== tool) : [...tools, tool]))
  return {
    open: open.map((tool) => ({ key: tool.label, View: tool.View, onClose: () => toggle(tool) })),
    items: PANE_TOOLS.map(
      (tool): MenuItem => ({
        icon: tool.icon,
        label: (open.includes(tool) && tool.openLabel) || tool.label,
        disabled: tool.needsFolder && !root && 'Сначала выберите папку проекта',
        run: () => toggle(tool),
      }),
    ),
  }
}
