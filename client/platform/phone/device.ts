/** The shell's plug-in that operates the phone. Each method answers one record, or fails with a message. */

/** What the phone did for a step. */
export interface DeviceExecResult {
  /** The result for the persona. */
  text?: string;
  message?: string;
  /** The way in which the step was carried out. */
  backend?: string;
  /** A screenshot, perhaps smaller than the screen. */
  imageBase64?: string;
  imageMime?: string;
  /** The size of the screen in its own pixels. */
  screenWidth?: number;
  screenHeight?: number;
}

/** Which ways of operating the phone can be used now, each by its id. */
export interface DeviceStatus {
  model?: string;
  android?: string;
  [backend: string]: string | { available?: boolean; detail?: string } | undefined;
}

/** A picture of the second display. */
export interface LiveFrame {
  ok?: boolean;
  /** "no-frame" when the display shows nothing. */
  reason?: string;
  text?: string;
  imageBase64?: string;
  mime?: string;
  bytes?: number;
  /** "running" while the display is awake. */
  status?: string;
  displayId?: number;
  width?: number;
  height?: number;
}

interface DeviceText {
  ok?: boolean;
  text?: string;
}

export type ReadKind = 'sms' | 'contacts' | 'calendar';
export type PermissionKind = ReadKind | 'notifications' | 'apps';

/** An older shell may lack some methods, so callers test for the one that they need. */
export interface OstrelDevicePlugin {
  /** Carries out one step. With `strictBackend`, it is done in this way or not at all. */
  exec?(step: { action: string; args: string; backend: string; strictBackend: boolean }): Promise<DeviceExecResult>;
  status?(): Promise<DeviceStatus | undefined>;

  /** The bar that floats over other apps while the persona operates them. */
  showOverlay?(bar: { text: string }): Promise<{ ok?: boolean; needPermission?: boolean } | undefined>;
  updateOverlay?(bar: { text: string }): Promise<unknown>;
  hideOverlay?(): Promise<unknown>;
  overlayStatus?(): Promise<{ canDraw?: boolean } | undefined>;
  /** Opens the system's page that allows the bar. */
  requestOverlay?(): Promise<unknown>;
  /** Asks on the bar; the answer comes as the event `overlayApproval`. With `fallback`, the page has to ask. */
  askOverlayApproval?(question: { action: string }): Promise<{ ok?: boolean; fallback?: boolean } | undefined>;
  addListener?(event: 'overlayStop', handler: () => void): unknown;
  addListener?(event: 'overlayApproval', handler: (answer: { allowed?: boolean }) => void): unknown;

  pickAgentFolder?(): Promise<
    { ok?: boolean; cancelled?: boolean; folderUri?: string; folderName?: string; text?: string } | undefined
  >;
  clearAgentFolder?(): Promise<unknown>;

  readPermissionStatus?(): Promise<
    { permissions?: Partial<Record<PermissionKind, boolean>>; workspaceFiles?: number } | undefined
  >;
  powerStatus?(): Promise<{ batteryUnrestricted?: boolean } | undefined>;
  /** Lets the system ask the user. Returns at once if they have allowed it already. */
  requestReadPermission?(permission: { kind: ReadKind }): Promise<unknown>;
  openNotificationSettings?(): Promise<unknown>;
  requestBatteryExemption?(): Promise<unknown>;
  openAutostartSettings?(): Promise<DeviceText | undefined>;
  openAppSettings?(): Promise<unknown>;
  openAccessibilitySettings?(): Promise<DeviceText | undefined>;

  /** Starts or stops the second display. */
  moduleDisplay?(power: { op: 'start' | 'stop' }): Promise<DeviceText | undefined>;
  liveFrame?(): Promise<LiveFrame | undefined>;
}
