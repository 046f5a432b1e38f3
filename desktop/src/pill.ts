export type PillMode = 'share' | 'ring';
export interface PillHost {
  sendToPage(channel: string, ...values: unknown[]): void;
  showWindow(): void;
}
/** Registers the handler of the channel "pill"; called once at load. */
export declare function attachPill(host: PillHost): void;
export declare function showPill(mode: PillMode, texts?: { title: string; text: string }): void;
export declare function hidePill(): void;
export declare function pillMode(): PillMode | null;
