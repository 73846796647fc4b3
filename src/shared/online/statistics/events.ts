/** Counted by the statistics, with what their rules read. Other fields may come along. */
interface CountedEvents {
  app_started: NoPayload
  typed: { chars: number; enters: number; agent?: string }
  agent_launched: { agent?: string; paneId?: string }
  agent_exited: { paneId: string }
  workspace_created: NoPayload
  workspace_removed: NoPayload
  workspace_unarchived: NoPayload
  workspace_activated: { id?: string }
  rename: NoPayload
  claude_session_resumed: NoPayload
  pane_added: NoPayload
  pane_removed: { agent?: string }
  pane_activated: NoPayload
  layout_mode: { mode?: string }
  main_canvas_opened: NoPayload
  /** `size`: the items on the canvas afterwards. */
  main_canvas_import: { size?: number }
  main_canvas_tile_equally: { items: number }
  main_item_geom_changed: NoPayload
  /** `count`: the workspaces in windows of their own afterwards. */
  workspace_popout: { count?: number }
  workspace_dock: NoPayload
  open_path_explorer: NoPayload
  folder_picked: { cancelled: boolean }
  memory_panel_toggled: NoPayload
  sessions_panel_toggled: NoPayload
  usage_panel_toggled: NoPayload
  prompt_library_insert: { len: number }
  voice_dictation_started: NoPayload
  voice_dictation_injected: { len: number }
  claude_model_changed: { model?: string }
  claude_effort_changed: { effort?: string }
  claude_permission_mode_changed: { mode?: string }
  claude_theme_changed: { theme?: string }
  app_theme_changed: { theme?: string }
  renderer_changed: { renderer?: string }
  fullscreen_toggled: { canvasLen: number }
}

type NoPayload = Record<never, never>

/** No number counts these, but each lets the achievements that come with time unlock. */
type OtherEvent =
  | 'account_login_started'
  | 'agent_chat_created'
  | 'agent_created'
  | 'agent_session_resumed'
  | 'agent_status_hooks_toggled'
  | 'agents_default_access_changed'
  | 'agents_write_skills_toggled'
  | 'auto_continue_net_toggled'
  | 'auto_name_terminal_toggled'
  | 'auto_open_docs_toggled'
  | 'auto_show_media_toggled'
  | 'background_set'
  | 'browser_agent_login_toggled'
  | 'browser_auto_reveal_toggled'
  | 'browser_downloads_toggled'
  | 'browser_human_done'
  | 'browser_mcp_toggled'
  | 'browser_navigate'
  | 'browser_open_external'
  | 'browser_pane_added'
  | 'browser_password_saved'
  | 'browser_pick'
  | 'browser_pick_inserted'
  | 'browser_profile_switched'
  | 'browser_save_passwords_toggled'
  | 'browser_take_over'
  | 'browser_zoom'
  | 'claude_launch_effort_changed'
  | 'dashboard_opened'
  | 'engine_pane_added'
  | 'hosting_mcp_toggled'
  | 'hotkey_used'
  | 'image_preview_opened'
  | 'input_dragged'
  | 'launch_with_prompt'
  | 'layout_tiled'
  | 'library_installed'
  | 'library_opened'
  | 'link_opened'
  | 'link_target_changed'
  | 'main_canvas_auto'
  | 'main_canvas_auto_rearrange'
  | 'net_mode_set'
  | 'notify_on_finish_toggled'
  | 'notify_sticky_toggled'
  | 'notify_system_toggled'
  | 'onboarding_workspace_created'
  | 'pane_agent_opts_set'
  | 'pane_agent_switched'
  | 'pane_auto_titled'
  | 'pane_maximize'
  | 'pane_moved'
  | 'pane_sound_set'
  | 'parallel_release_click'
  | 'phone_mcp_toggled'
  | 'phone_pane_added'
  | 'proxy_added'
  | 'pty_daemon_toggled'
  | 'return_screen_shown'
  | 'return_screen_toggled'
  | 'routine_run_now'
  | 'routine_saved'
  | 'scale_on_shrink_toggled'
  | 'session_handoff'
  | 'session_transfer'
  | 'session_transfer_drop'
  | 'skill_created'
  | 'sound_on_finish_toggled'
  | 'start_on_dashboard_toggled'
  | 'thread_created'
  | 'thread_options_changed'
  | 'ui_mode_changed'
  | 'voice_command_started'
  | 'voice_command_submitted'
  | 'voice_mode_switched'
  | 'voice_ptt_injected'
  | 'voice_ptt_started'
  | 'workspace_background_set'
  | 'workspace_parallel_set'
  | 'workspace_sound_set'
  | 'worktrees_created'
  | 'yelt_cancelled'
  | 'yelt_chat_deleted'
  | 'yelt_chat_new'
  | 'yelt_enabled_toggled'
  | 'yelt_engine_changed'
  | 'yelt_follow_toggled'
  | 'yelt_submitted'

export type CountedEvent = keyof CountedEvents

/** Every step of the user that the local statistics hear of: a name that is not here does not compile. */
export type UsageEvent = CountedEvent | OtherEvent

/** `ts` is the sender's clock; without it the moment of arrival counts. */
export type UsagePayload<Name extends UsageEvent> = (Name extends CountedEvent ? CountedEvents[Name] : NoPayload) & {
  ts?: number
  [more: string]: unknown
}
