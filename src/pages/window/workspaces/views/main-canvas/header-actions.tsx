import { useState } from 'react'
import { Button, ListPopover, Toggle, tip } from '#pages/kit/ui'
import type { AreaBounds } from '#pages/model/layout'
import { useStore } from '#pages/model/workspaces'
import { ImportPicker } from './import-picker.tsx'
import type { ShownItem } from './items.ts'
import { MainCanvasMenu } from './main-canvas-menu.tsx'

interface HeaderActionsProps {
  items: readonly ShownItem[]
  onTile(): void
  areaSize(): AreaBounds | undefined
}

/** The main canvas's part of the title bar. */
export function HeaderActions({ items, onTile, areaSize }: HeaderActionsProps) {
  const auto = useStore((state) => state.mainCanvasAuto)
  const [picker, setPicker] = useState<Element>()
  const close = (): void => setPicker(undefined)
  return (
    <>
      <MainCanvasMenu />
      <span className="main-canvas-auto">
        <Toggle
          label="Последние"
          tooltip={
            auto
              ? 'Авторежим включён: холст сам показывает панели, которыми вы пользовались последними. Нажмите, чтобы вернуть свой набор окон'
              : 'Авторежим: холст сам покажет панели, которыми вы пользовались последними, из всех воркспейсов'
          }
          checked={auto}
          onChange={useStore.getState().setMainCanvasAuto}
        />
      </span>
      {items.length > 0 && (
        <Button
          kind="quiet"
          icon="grid"
          onClick={onTile}
          {...tip(
            auto
              ? 'Собрать заново: панели одного проекта рядом, свежий проект первым'
              : 'Разложить терминалы равными плитками на весь холст',
          )}
        >
          {auto ? 'Упорядочить' : 'Поровну'}
        </Button>
      )}
      <Button
        icon="plus"
        aria-haspopup="dialog"
        aria-expanded={picker !== undefined}
        onClick={({ currentTarget }) => setPicker(picker ? undefined : currentTarget)}
        {...tip(auto ? 'Показать на холсте панель из любого воркспейса' : 'Добавить терминал из любого воркспейса')}
      >
        {auto ? 'Показать панель' : 'Импорт терминала'}
      </Button>
      {picker && (
        <ListPopover at={picker} align="end" label="Панели воркспейсов" className="import-picker" onClose={close}>
          <ImportPicker items={items} areaSize={areaSize} onClose={close} />
        </ListPopover>
      )}
    </>
  )
}
