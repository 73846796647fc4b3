/**
 * Saves get all the time that the hard deadline leaves them: on a busy machine a page takes up to two seconds to hand
 * over its last changes, and what is not written by then is lost. A quick machine waits for none of these.
 */
export const QUIT_DEADLINES = { killMs: 1200, saveMs: 3000, finalMs: 400, hardMs: 4000 }
