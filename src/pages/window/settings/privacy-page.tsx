import { Group } from '#pages/kit/ui'
import { SettingToggle } from '#pages/model/settings'

export const PrivacyPage = () => (
  <Group>
    <SettingToggle
      name="telemetryOptIn"
      label="Отправлять анонимную телеметрию"
      hintText="Отправляются два события: запуск приложения и первый терминал. С каждым уходят только версия, платформа, анонимный идентификатор установки и время. Пути, имена проектов, промпты и содержимое терминалов не передаются никогда."
    />
  </Group>
)
