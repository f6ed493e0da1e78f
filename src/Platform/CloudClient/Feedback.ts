/*
 * Posts a user's message as signed JSON, with the app's name and version and the session. `config`
 * has to come before `send`, which throws without settings and hands the rest to `postSigned`.
 */
import { postSigned } from './SignedPost';

export interface FeedbackSettings {
    url: string;
    appName: string;
    appVersion: string;
    hmacSecret: string;
    /** In milliseconds. */
    timeout: number;
}

export interface FeedbackAnswer {
    ok: boolean;
    status: number;
    responseText: string;
}

/** One for each submission. */
export class Feedback {
    private settings?: FeedbackSettings;

    config(settings: FeedbackSettings): void {
        this.settings = settings;
    }

    /** Fails when no answer comes. */
    async send(message: string, { sessionId }: { sessionId: string }): Promise<FeedbackAnswer> {
        if (!this.settings) throw new Error('The feedback client was not configured');
        // `service` keeps `url`, `hmacSecret` and `timeout`, so the secret signs the body but is
        // no part of it.
        const { appName, appVersion, ...service } = this.settings;
        const body = JSON.stringify({ appName, appVersion, sessionId, message });
        const { ok, status, error } = await postSigned({ ...service, body });
        return { ok, status, responseText: error };
    }
}
