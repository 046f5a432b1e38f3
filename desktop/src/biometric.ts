export declare function available(): boolean;
export declare function prompt(reason: unknown): Promise<boolean>;
export declare function migrate(profile: string): void;
