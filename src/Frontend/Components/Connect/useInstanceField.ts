import { computed, reactive, ref, watch } from 'vue';
import { SuggestDeviceInstance, ValidateDeviceInstanceText } from '../../Common/NetworkSelection';
import { useBrindorStore } from '../../stores/Brindor';
import { GetDiscoveredDevices } from '../../stores/Discovered';

/** The box for the instance of our own device. */
export function useInstanceField() {
    const brindor = useBrindorStore();
    const instanceText = ref('');
    /** Its problem is not shown while the user is still typing for the first time. */
    const instanceTouched = ref(false);
    const instanceProblem = computed(() => ValidateDeviceInstanceText(instanceText.value));
    const identityChanged = computed(() => !instanceProblem.value && Number(instanceText.value) !== brindor.brindorInstance);

    /** A warning only: the other device may be about to leave. */
    const instanceConflict = computed(() => {
        const other =
            identityChanged.value && GetDiscoveredDevices().find(({ instance }) => instance === Number(instanceText.value));
        return other ? `Device ${other.instance} is already on the network (${other.name}). Choose another number.` : '';
    });

    function SuggestInstance(): void {
        const taken = [...GetDiscoveredDevices(), ...brindor.hostedDevices].map(({ instance }) => instance);
        instanceText.value = String(SuggestDeviceInstance(taken));
        instanceTouched.value = true;
    }

    // The page can be open before the client has told the saved instance.
    watch(
        () => brindor.brindorInstance,
        saved => (instanceText.value ||= String(saved ?? '')),
        { immediate: true },
    );

    return reactive({ instanceText, instanceTouched, instanceProblem, identityChanged, instanceConflict, SuggestInstance });
}
