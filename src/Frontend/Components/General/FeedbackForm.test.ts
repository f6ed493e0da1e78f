/*
 * Mounts the feedback form against a fake bridge and checks what reaches the main process, what
 * the user is told and what stays in the fields. The tests start from open(), which records the
 * submissions and the reminder events and lets the answer be changed between two submissions. A
 * test then fills the fields, awaits submit() and compares the records and the alert text with
 * what it expects.
 */
import { enableAutoUnmount, flushPromises, mount } from '@vue/test-utils';
import { afterEach, expect, it, onTestFinished } from 'vitest';
import { DEFAULT_FEEDBACK_EMAIL, FULL_VERSION } from '../../../Common/BuildSettings';
import type { FeedbackOutcome } from '../../../Common/Records/MainProcess';
import { EventNames } from '../../bridge';
import { FakeBridge } from '../../bridge/testing';
import { emitter } from '../../Common/EventBus';
import type { FeedbackSubmission } from './Feedback';
import FeedbackForm from './FeedbackForm.vue';

enableAutoUnmount(afterEach);

/**
 * Call it only inside a running test, because onTestFinished ties the end of the two emitter
 * subscriptions to that test. Without this, the listeners of one test would go on collecting
 * events from the next.
 */
function open(props: { source?: string; clearOnSuccess?: boolean } = {}) {
    const host = FakeBridge();
    const sent: FeedbackSubmission[] = [];
    let outcome: FeedbackOutcome = { ok: true, status: 200 };
    // The submission is recorded before the answer is given, so refused ones count in `sent` too.
    // `outcome` is read at that moment, which lets answerWith change the next answer without a new
    // mount.
    host.answer(EventNames.EVENT_MAIN_SUBMIT_FEEDBACK, async feedback => {
        sent.push(feedback as FeedbackSubmission);
        return outcome;
    });
    // True stands for a reminder pushed and false for one removed, in order of arrival; an empty
    // list means that neither event came.
    const nudges: boolean[] = [];
    onTestFinished(emitter.on('notifications:push', () => void nudges.push(true)));
    onTestFinished(emitter.on('notifications:remove', () => void nudges.push(false)));
    const form = mount(FeedbackForm, { props });
    return {
        form,
        host,
        sent,
        nudges,
        comments: form.get<HTMLTextAreaElement>('textarea'),
        // The label has to equal the whole trimmed text of the button; one that matches nothing
        // makes the test fail at the trigger.
        press: (label: string) =>
            form
                .findAll('button')
                .find(button => button.text() === label)!
                .trigger('click'),
        answerWith: (next: FeedbackOutcome) => (outcome = next),
        // Awaiting the trigger covers only Vue's next render. The flush lets the bridge's answer
        // arrive and the form react to it.
        async submit() {
            await form.trigger('submit');
            await flushPromises();
        },
    };
}

it('sends what was typed, and an address only with the wish for a reply', async () => {
    const { form, sent, comments, press, submit } = open({ source: 'contact-us' });
    await press('Helpful');
    await comments.setValue('  The scan is fast. ');
    await submit();
    expect(sent[0]).toMatchObject({
        rating: 'up',
        comments: 'The scan is fast.',
        needsResponse: false,
        email: DEFAULT_FEEDBACK_EMAIL,
        source: 'contact-us',
        appVersion: FULL_VERSION,
        diagnostics: { stackVersion: '?', locale: navigator.language, screen: { devicePixelRatio: 1 } },
    });

    // The rating of the first submission is still chosen, so this second press takes it back; the
    // next submission therefore carries 'none'.
    await press('Helpful');
    await form.get('input[type=checkbox]').setValue(true);
    const email = form.get('input[inputmode=email]');
    // In turn: nothing, no @, no dot after the @, a space inside, two @ signs, and a domain that
    // begins with a dot.
    for (const wrong of ['', 'me', 'me@site', 'm e@site.org', 'me@site@x.org', 'me@.org']) {
        await email.setValue(wrong);
        await submit();
        expect(form.get('[role=alert]').text()).toBe('Please provide a valid email address so we can respond.');
    }
    // None of the refused addresses got as far as the bridge; the one entry is the submission from
    // before the loop.
    expect(sent).toHaveLength(1);
    await email.setValue(' me@site.org ');
    await submit();
    expect(sent[1]).toMatchObject({ rating: 'none', needsResponse: true, email: 'me@site.org' });
    expect(form.get('[role=alert]').text()).toContain('successfully');
});

it('keeps everything typed until it has arrived, and says why it has not', async () => {
    const { form, host, comments, answerWith, submit } = open({ clearOnSuccess: true });
    const shown = () => [form.get('[role=alert]').text(), comments.element.value];
    await comments.setValue('It broke');
    // The markup in the error has to appear as plain characters. Were it rendered as HTML, text()
    // would return the sentence without its tags.
    answerWith({ ok: false, status: 429, code: 'SUBMIT_REJECTED', error: 'Too <b>many</b> today.' });
    await submit();
    expect(shown()).toEqual(['Too <b>many</b> today.', 'It broke']);
    answerWith({ ok: true, status: 200 });
    await submit();
    expect(shown()).toEqual(['Feedback submitted successfully. Thank you.', '']);
    await comments.setValue('Again');
    // Here the call itself rejects, unlike the refusal above, which resolves with ok false. This
    // handler takes the place of the one from open().
    host.answer(EventNames.EVENT_MAIN_SUBMIT_FEEDBACK, () => Promise.reject(new Error('gone')));
    await submit();
    expect(shown()).toEqual([
        `Feedback submission failed. Please retry or email ${DEFAULT_FEEDBACK_EMAIL}. Error: gone`,
        'Again',
    ]);
    // The busy mark has to go after a rejection as well, or the form would look as if it were
    // still sending.
    expect(form.find('[aria-busy]').exists()).toBe(false);
});

// A problem without a comment pushes a reminder when the source is contact-us, but not when it is
// close. A submission with a comment removes the reminder whatever the rating, and a comment of
// one space counts as none.
it.each<[string, string, string, boolean[]]>([
    ['Problem', '', 'contact-us', [true]],
    ['Problem', '', 'close', []],
    ['Problem', 'It broke', 'contact-us', [false]],
    ['Helpful', 'Fine', 'close', [false]],
    ['Helpful', ' ', 'contact-us', []],
])('after "%s" with the comment "%s" from %s, reminds of it, forgets it or neither: %j', async (...row) => {
    const [rating, comment, source, expected] = row;
    const { press, comments, submit, nudges } = open({ source });
    await press(rating);
    await comments.setValue(comment);
    await submit();
    expect(nudges).toEqual(expected);
});

it('points at the reply card while a problem is described without the wish for one', async () => {
    const { form, press, comments } = open();
    // The mark needs both a problem and a comment, and goes as soon as a reply is wished for.
    const isPointing = () => form.find('[data-wanted]').exists();
    await press('Problem');
    expect(isPointing()).toBe(false);
    await comments.setValue('It broke');
    expect(isPointing()).toBe(true);
    await form.get('input[type=checkbox]').setValue(true);
    expect(isPointing()).toBe(false);
});
