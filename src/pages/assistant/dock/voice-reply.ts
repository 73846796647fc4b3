import { useSettingsStore } from '#pages/model/settings'
import { sayCloud, sayLocal } from '#pages/voice'

/**
 * Answers a spoken command aloud. `ack`: what the agent is about to do. With the user's key of the speech service the
 * main process says every `reply` by itself.
 */
export function voiceReply(text: string, kind: 'ack' | 'reply', onError: (message: string) => void): void {
  const { yeltVoiceReply, yeltVoiceKey } = useSettingsStore.getState().settings
  if (!yeltVoiceReply) return
  if (!yeltVoiceKey) void sayLocal(text, onError)
  else if (kind === 'ack') void sayCloud(text, onError)
}
