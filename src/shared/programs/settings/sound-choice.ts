// What the settings, a workspace or a pane say of the sound: a preset's id, or one of these. Absent or empty, it is
// inherited.
export const SOUND_OFF = 'off'
/** Followed by the id of a file in the user's sound library. */
export const CUSTOM_SOUND = 'custom:'
